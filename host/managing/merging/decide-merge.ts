import { messages } from "#language";
import {
  reproject,
  reprojectMany,
  tighterPolicy,
  withMemoryTx,
  type ChangeAccumulator,
  type MemoryTxResult,
} from "#memory";
import type { SourceAttribution } from "#publishing";
import { nowIso, type MergeCandidate, type NodeRecord, type SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import type { EntityKind } from "#vocabulary";
import { confirmAliasEntry } from "../alias-entry.ts";
import { alignAttitudes, moveAttitude } from "../judgements/follow-memory.ts";
import { ManagementRefusal, type ManagementContext } from "../management.ts";
import { snapshot } from "../snapshot.ts";
import { managingMessages } from "../texts.ts";
import { insertUserContribution } from "../user-contribution.ts";
import { moveEntityMarks } from "./entity-marks.ts";
import { reconcileMergedNode } from "./merged-node.ts";
import { rebindContributions, retireMemory } from "./rebind.ts";

export type MergeResult = {
  /** The node that the pair has become; null when nothing was merged. */
  keptId: string | null;
};

/** On whose word things are merged: the user's own decision, when absent. */
type MergeRequest = { management?: ManagementContext; reason?: string | undefined };

/**
 * Settles whether two nodes are the same thing. If they are, one takes over everything of the other:
 * `keepId` names it, else it is the older one, which has usually gathered more.
 */
export function decideMerge(
  store: SqliteStoreImpl,
  candidateId: string,
  decision: "confirmed" | "rejected",
  keepId?: string | null,
  request: MergeRequest = {},
): MemoryTxResult<MergeResult> {
  return withMemoryTx(store, `merge:${candidateId}`, (changes) => {
    const candidate = store.merges.get(candidateId);
    if (candidate?.status !== "pending") return { keptId: null };
    store.merges.decide(candidateId, decision, nowIso());
    if (decision === "rejected") {
      settleIdentities(store, candidate, changes);
      return { keptId: null };
    }
    const pair = mergePair(store, candidate);
    if (!pair) return { keptId: null };
    const { older, newer } = pair;
    const [kept, dropped] = keepId === newer.nodeId ? [newer, older] : [older, newer];
    if (kept.assetClass !== dropped.assetClass || kept.kind !== dropped.kind) {
      throw new ManagementRefusal(messages(managingMessages).mergeMismatch);
    }
    merge(store, kept, dropped, request, changes);
    return { keptId: kept.nodeId };
  });
}

/** The two nodes of a candidate by their age; null when one of them is gone. */
export function mergePair(
  store: SqliteStoreImpl,
  { aId, bId }: MergeCandidate,
): { older: NodeRecord; newer: NodeRecord } | null {
  const [a, b] = [aId, bId].map((nodeId) => store.graph.getNode(nodeId));
  if (!a || !b) return null;
  // For two nodes of the same millisecond the ids decide, and `aId` is the smaller one.
  return a.createdAt <= b.createdAt ? { older: a, newer: b } : { older: b, newer: a };
}

/** A node that the user has told apart from every node it was taken for is no longer in doubt. */
function settleIdentities(
  store: SqliteStoreImpl,
  { aId, bId, reason }: MergeCandidate,
  changes: ChangeAccumulator,
): void {
  if (reason !== "model_link") return;
  for (const nodeId of [aId, bId]) {
    if (store.merges.isPending(nodeId, "model_link")) continue;
    const doubtful = store.contributions
      .listByMemory("node", nodeId, ["active", "provisional"])
      .filter(({ assertion }) => assertion.attributes?.identityAmbiguous === true);
    for (const { contribId, assertion } of doubtful) {
      const { identityAmbiguous: _, ...attributes } = assertion.attributes!;
      store.contributions.updateAssertion(contribId, { ...assertion, attributes }, nowIso());
    }
    if (doubtful.length > 0) reproject(store, "node", nodeId, "merge:rejected", changes);
  }
}

function merge(
  store: SqliteStoreImpl,
  kept: NodeRecord,
  dropped: NodeRecord,
  { management, reason }: MergeRequest,
  changes: ChangeAccumulator,
): void {
  const [keptId, droppedId] = [kept.nodeId, dropped.nodeId];
  const now = nowIso();
  const snapshotId = snapshot(store, {
    operation: "merge",
    ...(management && { management }),
    requestText: reason || `合并 ${dropped.name} → ${kept.name}`,
    targets: [keptId, droppedId],
    fields: ["aliases"],
    beforeState: { keep: kept.name, drop: dropped.name },
    afterState: { keep: keptId },
  });
  const newContribIds = rebindContributions(
    store,
    { memoryKind: "node", memoryId: droppedId },
    keptId,
  );

  // What a model also called it ("the new boss") helps to find it, but doesn't mean it for good.
  const settled = isShared(store, kept, droppedId) ? [dropped.name] : [dropped.name, kept.name];
  for (const name of settled) confirmAliasEntry(store, name, keptId, now);
  const isNew = (name: string) => normalizeName(name) !== normalizeName(kept.name);
  const naming = {
    name: kept.name,
    aliases: [dropped.name, ...dropped.aliases].filter(isNew),
    attributes: { metadataOnly: true },
    fields: ["name"],
  };
  insertUserContribution(store, "node", keptId, naming, snapshotId, changes);

  moveEdges(store, droppedId, keptId, changes);
  const referring = store.contributions.repointNodeReferences(
    droppedId,
    keptId,
    newContribIds,
    now,
  );
  repointAttributions(store, droppedId, keptId);
  moveAttitude(store, droppedId, keptId, changes);
  if (kept.assetClass === "entity") moveEntityMarks(store, droppedId, keptId);
  else reconcileMergedNode(store, { droppedId, keptId, now }, changes);
  store.dictionary.repointNode(droppedId, keptId);
  store.runs.repointNode(droppedId, keptId);
  const others = referring.filter(({ memoryId }) => memoryId !== droppedId && memoryId !== keptId);
  reprojectMany(store, others, "merge:references", changes);
  store.graph.deleteNode(droppedId);
  store.merges.repoint(droppedId, keptId);
  changes.add({ nodeIds: [droppedId] });
  // What was sensitive or forgotten stays so under the other name.
  const callPolicy = tighterPolicy(kept.callPolicy, dropped.callPolicy);
  store.graph.patchNode(keptId, { callPolicy });
  alignAttitudes(store, "node", keptId, changes);
  reproject(store, "node", keptId, "merge", changes);
}

/** Whether somebody else goes by the name of the kept one too. */
function isShared(
  { graph }: SqliteStoreImpl,
  { nodeId, kind, name }: NodeRecord,
  droppedId: string,
) {
  const called = graph.names.called([normalizeName(name)], kind as EntityKind, 3);
  return called.some((other) => other.nodeId !== nodeId && other.nodeId !== droppedId);
}

/** Moves the relations of the dropped node to the kept one; where both had the same, they become one. */
function moveEdges(
  store: SqliteStoreImpl,
  droppedId: string,
  keptId: string,
  changes: ChangeAccumulator,
): void {
  const moved = (nodeId: string) => (nodeId === droppedId ? keptId : nodeId);
  for (const status of ["active", "candidate"] as const) {
    for (const edge of store.graph.listEdges(droppedId, { status })) {
      const { edgeId, relation, scope } = edge;
      const ref = { memoryKind: "edge", memoryId: edgeId } as const;
      const ends = { fromNodeId: moved(edge.fromNodeId), toNodeId: moved(edge.toNodeId) };
      changes.add({ edgeIds: [edgeId] });
      store.graph.deleteEdge(edgeId);
      if (ends.fromNodeId === ends.toNodeId) {
        retireMemory(store, ref);
        continue;
      }
      const targetId = store.graph.edgeIdFor({ ...ends, relation, scope });
      rebindContributions(store, ref, targetId, ends);
      reproject(store, "edge", targetId, "merge", changes);
      const target = store.graph.getEdge(targetId);
      if (!target) continue;
      const callPolicy = tighterPolicy(target.callPolicy, edge.callPolicy);
      store.graph.writeEdge({ ...target, callPolicy });
    }
  }
  for (const status of ["superseded", "expired"] as const) {
    for (const { edgeId } of store.graph.listEdges(droppedId, { status })) {
      retireMemory(store, { memoryKind: "edge", memoryId: edgeId });
    }
  }
}

/** What the user settled for the speakers of whole records holds for the kept node. */
function repointAttributions(store: SqliteStoreImpl, droppedId: string, keptId: string): void {
  for (const [key, value] of store.settings.withPrefix("source-attribution:", droppedId)) {
    const attribution = value as SourceAttribution;
    if (attribution.assertedEntityId !== droppedId) continue;
    store.settings.set(key, { ...attribution, assertedEntityId: keptId });
  }
}
