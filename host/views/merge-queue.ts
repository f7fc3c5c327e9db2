/*
 * Lists pending merge candidates with both nodes side by side, the newer as a and the older as b,
 * each with its number of sources.
 */
import type { MergeCandidateItem } from "#api";
import { mergePair } from "#managing";
import type { NodeRecord, SqliteStoreImpl } from "#store";

/** The first pairs of entities that wait for the user's decision. */
export function mergeQueue(store: SqliteStoreImpl, limit: number): MergeCandidateItem[] {
  // The limit counts candidates before those without a pair are dropped, so the list can come out
  // shorter.
  const pending = store.merges.listPending(limit);
  const nodeIds = pending.flatMap(({ aId, bId }) => [aId, bId]);
  const sourceCounts = store.contributions.countSourcesByNode(nodeIds);
  const sideOf = ({ nodeId, name, description }: NodeRecord) => ({
    nodeId,
    name,
    description,
    sourceCount: sourceCounts.get(nodeId) ?? 0,
  });
  return pending.flatMap((candidate) => {
    const pair = mergePair(store, candidate);
    if (!pair) return [];
    const { candidateId, reason, kind, createdAt } = candidate;
    return { candidateId, reason, kind, a: sideOf(pair.newer), b: sideOf(pair.older), createdAt };
  });
}
