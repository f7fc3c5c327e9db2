import type { DiscoveryItem } from "#api";
import { evidenceAfterMerge, type MergedNode } from "#managing";
import { DEFAULT_SCOPE, reproject, type ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { isDiscovered } from "../hierarchy/citation.ts";
import { pairKeyOf } from "../reject-inference.ts";
import {
  digestOf,
  entriesUnder,
  linkBetween,
  PREFIX,
  REJECTED,
  storedDiscovery,
  type NodePair,
} from "./records.ts";

/** Leads the discoveries of a merged node, and what the user has ruled out for it, to the node that stays. */
export function moveDiscoveries(
  store: SqliteStoreImpl,
  merged: MergedNode,
  changes: ChangeAccumulator,
): void {
  const { droppedId, keptId } = merged;
  const moved = (nodeId: string) => (nodeId === droppedId ? keptId : nodeId);

  for (const [key, marker] of entriesUnder<{ pairKey: string }>(store, REJECTED, droppedId)) {
    const nodeIds = marker.pairKey.split("|") as [string, string];
    if (!nodeIds.includes(droppedId)) continue;
    store.settings.delete(key);
    // The removed link's reason would outlive both nodes.
    store.admin.deleteEdges([linkBetween(store, nodeIds).edgeId]);
    const [fromNodeId, toNodeId] = nodeIds.map(moved) as [string, string];
    if (fromNodeId === toNodeId) continue;
    const pairKey = pairKeyOf(fromNodeId, toNodeId);
    store.settings.set(`${REJECTED}${digestOf({ fromNodeId, toNodeId })}`, { ...marker, pairKey });
  }

  for (const [key, record] of entriesUnder<DiscoveryItem>(store, PREFIX, droppedId)) {
    if (record.fromNodeId !== droppedId && record.toNodeId !== droppedId) continue;
    store.settings.delete(key);
    const ends = { fromNodeId: moved(record.fromNodeId), toNodeId: moved(record.toNodeId) };
    const digest = digestOf(ends);
    if (ends.fromNodeId === ends.toNodeId || storedDiscovery(store, digest)) continue;
    const relation = { ...ends, relation: "related_to", scope: DEFAULT_SCOPE } as const;
    const edgeId = record.edgeId && store.graph.edgeIdFor(relation);
    const evidenceIds = evidenceAfterMerge(store, record.evidenceIds, merged);
    const proposalId = `discovery_${digest}`;
    store.settings.set(`${PREFIX}${digest}`, {
      ...record,
      ...ends,
      proposalId,
      edgeId,
      evidenceIds,
    });
    if (edgeId) confirmEnds(store, edgeId, ends, merged.now, changes);
  }
}

/** A discovered edge counts only between the two nodes that its audit names. */
function confirmEnds(
  store: SqliteStoreImpl,
  edgeId: string,
  { fromNodeId, toNodeId }: NodePair,
  now: string,
  changes: ChangeAccumulator,
): void {
  const discovered = store.contributions.listByMemory("edge", edgeId).filter(isDiscovered);
  for (const { contribId, assertion } of discovered) {
    const audit = assertion.attributes!.graphDiscovery as object;
    const graphDiscovery = { ...audit, inputRefs: { nodeIds: [fromNodeId, toNodeId] } };
    const attributes = { ...assertion.attributes, graphDiscovery };
    store.contributions.updateAssertion(contribId, { ...assertion, attributes }, now);
  }
  if (discovered.length > 0) reproject(store, "edge", edgeId, "merge", changes);
}
