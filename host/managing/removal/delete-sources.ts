import { reprojectMany, withMemoryTx, type MemoryTxResult } from "#memory";
import {
  settingsThat,
  type DeletionMode,
  type MemoryRef,
  type SourceDeletionImpact,
  type SqliteStoreImpl,
} from "#store";
import { managementContext, type ManagementInput } from "../management.ts";
import { reconcileDeletedMembers } from "./deleted-members.ts";
import { deleteLostInferences } from "./lost-inferences.ts";

export type SourceDeletionInput = ManagementInput & {
  sourceIds: string[];
  /**
   * "keep_structure" deletes no memory, "exclusive" those that only these records support, "cascade" the
   * shared ones too.
   */
  mode: "keep_structure" | "exclusive" | "cascade";
  reason?: string | undefined;
  /** What `previewSourceDeletion` has just told of these records, to spare a second one. */
  preview?: SourceDeletionImpact;
};

export type SourceDeletionResult = SourceDeletionImpact & {
  /** The memories that are left and were computed anew. */
  reproject: MemoryRef[];
  /** All memories that the records supported, and the edges of these nodes. */
  nodeIds: string[];
  eventIds: string[];
  edgeIds: string[];
};

const CASCADE: Record<SourceDeletionInput["mode"], DeletionMode> = {
  keep_structure: "source_only",
  exclusive: "exclusive",
  cascade: "cascade",
};

/**
 * Deletes records for good. Removing their stored files and compacting the library comes afterwards and is
 * the caller's part.
 */
export function deleteMemorySources(
  store: SqliteStoreImpl,
  input: SourceDeletionInput,
): MemoryTxResult<SourceDeletionResult> {
  const management = managementContext(input);
  const { mode, reason = "" } = input;
  return withMemoryTx(store, `delete-sources:${mode}`, (changes) => {
    const sourceIds = [...store.sources.getMany(input.sourceIds).keys()];
    const chunkIds = store.chunks.listIds(sourceIds);
    const preview = input.preview ?? store.admin.previewSourceDeletion(sourceIds);
    const nodeIds = [...preview.exclusiveNodes, ...preview.sharedNodes];
    const eventIds = [...preview.exclusiveEvents, ...preview.sharedEvents];
    const edgeIds = store.graph.edgeIdsOf(nodeIds);

    const impact = store.admin.deleteSources(sourceIds, CASCADE[mode]);
    changes.add({ sourceIds, chunkIds, nodeIds, eventIds, edgeIds });
    reprojectMany(store, impact.reproject, "delete-sources", changes);
    if (mode !== "keep_structure") {
      const isCascade = mode === "cascade";
      const inferred = deleteLostInferences(store, nodeIds, changes);
      const deleted = {
        nodeIds: [...(isCascade ? nodeIds : impact.exclusiveNodes), ...inferred],
        eventIds: isCascade ? eventIds : impact.exclusiveEvents,
      };
      reconcileDeletedMembers(store, { ...deleted, now: management.at }, changes);
      forgetMemories(store, new Set([...deleted.nodeIds, ...deleted.eventIds]));
    }

    const { actor, intentProof, at } = management;
    store.privacy.addOperationSnapshot({
      operation: "delete",
      status: "applied",
      actor,
      requestText: reason,
      targets: sourceIds,
      fields: mode === "cascade" ? ["source", "structure"] : ["source"],
      beforeState: { sources: sourceIds.length },
      afterState: { mode, sources: impact.sources, intentProof },
      threadId: intentProof?.sessionId ?? null,
      messageId: intentProof?.messageId ?? null,
      createdAt: at,
    });
    return { ...impact, nodeIds, eventIds, edgeIds };
  });
}

const MEMORY_SETTINGS = settingsThat(({ goesWith }) => goesWith?.includes("memory") === true);

/** Deletes the settings that say something about single memories, whose ids stand in the key or in the value. */
function forgetMemories(store: SqliteStoreImpl, memoryIds: ReadonlySet<string>): void {
  for (const prefix of MEMORY_SETTINGS) {
    for (const [key, value] of store.settings.withPrefix(prefix)) {
      const { nodeId, eventId } = (value ?? {}) as { nodeId?: string; eventId?: string };
      const named = [...(key.match(/[\w-]+/g) ?? []), nodeId, eventId];
      if (named.some((id) => id !== undefined && memoryIds.has(id))) store.settings.delete(key);
    }
  }
}
