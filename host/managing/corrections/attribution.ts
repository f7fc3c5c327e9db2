import { messages } from "#language";
import { reproject, withMemoryTx, type MemoryTxResult } from "#memory";
import type { SourceAttribution } from "#publishing";
import type { ContributionRecord, SettingKey, SqliteStoreImpl } from "#store";
import type { AssertedBy } from "#vocabulary";
import { managementContext, ManagementRefusal, type ManagementInput } from "../management.ts";
import { isEntity } from "../memory.ts";
import { NOT_APPLIED, type OperationResult } from "../operate-node.ts";
import { snapshot } from "../snapshot.ts";
import { managingMessages } from "../texts.ts";
import { insertUserContribution } from "../user-contribution.ts";
import { rollbackMisclassifiedCognition } from "./misclassification.ts";
import { settleSourceEvents } from "./source-events.ts";
import { speakerKeyOf, speakerKeysOf } from "./speaker-keys.ts";

export type AttributionInput = ManagementInput & {
  nodeId: string;
  /** The contribution whose holder was wrong. */
  contribId: string;
  assertedBy: AssertedBy;
  assertedName?: string | null | undefined;
  assertedEntityId?: string | null | undefined;
  /** Also for everything else that this speaker says in the record, now and in later extractions. */
  rememberForSource: boolean;
  correctionMode?: "misclassification" | undefined;
  reason?: string | undefined;
};

/** Settles whose view a claim is. The claim and its quotes stay; the correction is laid over them. */
export function confirmAttribution(
  store: SqliteStoreImpl,
  input: AttributionInput,
): MemoryTxResult<OperationResult> {
  const management = managementContext(input);
  const { nodeId, rememberForSource, correctionMode = "misclassification", reason = "" } = input;
  return withMemoryTx(store, `user:attribution:${nodeId}`, (changes) => {
    const target = correctable(store, nodeId, input.contribId);
    if (!store.graph.getNode(nodeId) || !target) return NOT_APPLIED;
    const holder: SourceAttribution = {
      assertedBy: input.assertedBy,
      assertedName: input.assertedName ?? null,
      assertedEntityId: input.assertedEntityId ?? null,
    };
    if (holder.assertedEntityId && !isEntity(store, holder.assertedEntityId)) {
      throw new ManagementRefusal(messages(managingMessages).holderNotEntity);
    }
    const sourceKeys = rememberForSource ? speakerKeysOf(store, target) : new Set<SettingKey>();
    if (rememberForSource && sourceKeys.size === 0) {
      throw new ManagementRefusal(messages(managingMessages).noSourceHolder);
    }

    const snapshotId = snapshot(store, {
      operation: "bind_identity",
      management,
      requestText: reason,
      targets: [nodeId, target.contribId],
      fields: ["assertedBy", "assertedName", "assertedEntityId", "attributionBasis"],
      beforeState: target.assertion,
      afterState: holder,
    });
    const correct = ({ memoryId, contribId }: ContributionRecord) => {
      const attributionCorrection = {
        contribId,
        ...holder,
        attributionBasis: management.basis,
        correctionMode,
        at: management.at,
      };
      const assertion = { attributes: { attributionCorrection } };
      return insertUserContribution(store, "node", memoryId, assertion, snapshotId, changes);
    };

    const { contribId } = correct(target);
    if (rememberForSource) {
      for (const key of sourceKeys) store.settings.set(key, holder);
      const others = sameHolder(store, target, sourceKeys);
      for (const other of others) correct(other);
      for (const id of new Set(others.map(({ memoryId }) => memoryId))) {
        if (id !== nodeId) reproject(store, "node", id, "user:source-attribution", changes);
      }
      const source = { sourceId: target.sourceId!, sourceKeys, snapshotId };
      settleSourceEvents(store, source, holder, changes);
    }
    reproject(store, "node", nodeId, "user:attribution", changes);
    if (holder.assertedBy !== "user") {
      rollbackMisclassifiedCognition(store, nodeId, management.at, changes);
    }
    return { applied: true, snapshotId, contribId };
  });
}

/** The contribution, if it still counts and says something itself. */
function correctable(
  store: SqliteStoreImpl,
  nodeId: string,
  contribId: string,
): ContributionRecord | undefined {
  return store.contributions
    .listByMemory("node", nodeId, ["active", "provisional"])
    .find((c) => c.contribId === contribId && !c.assertion.attributes?.attributionCorrection);
}

/** What else the same speaker or author says about nodes in the record. */
function sameHolder(
  store: SqliteStoreImpl,
  target: ContributionRecord,
  sourceKeys: ReadonlySet<SettingKey | null>,
): ContributionRecord[] {
  return store.contributions
    .listBySource(target.sourceId!, ["active", "provisional"])
    .filter(({ memoryKind, contribId }) => memoryKind === "node" && contribId !== target.contribId)
    .filter((contribution) => sourceKeys.has(speakerKeyOf(contribution)));
}
