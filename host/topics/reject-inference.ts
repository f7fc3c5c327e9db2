import type { RejectInferenceResult } from "#api";
import { graphLinkOf, reproject, withMemoryTx, type ChangeAccumulator } from "#memory";
import { nowIso, type SqliteStoreImpl } from "#store";
import { isOneOf, normalizeScope } from "#vocabulary";

const LIVE = ["active", "provisional"] as const;

/** The same for both directions of a pair of nodes. */
export function pairKeyOf(nodeId: string, otherId: string): string {
  return [nodeId, otherId].toSorted().join("|");
}

/**
 * Takes back what the graph itself concluded about a relation, for good; what records or the user say
 * about it stays. Null when there is no such edge.
 */
export function rejectInference(
  store: SqliteStoreImpl,
  edgeId: string,
): RejectInferenceResult | null {
  const edge = store.graph.getEdge(edgeId);
  if (!edge) return null;
  const { relationId, fromNodeId, toNodeId, relation, scope } = edge;
  const reason = `graph-link:reject:${edgeId}`;
  return withMemoryTx(store, reason, (changes) => {
    const inferred = store.contributions
      .listByMemory("edge", edgeId, LIVE)
      .filter((contribution) => graphLinkOf(contribution)?.phase === "link")
      .map(({ contribId }) => contribId);
    const retired = retireContributions(store, inferred, changes);
    const pairKey = pairKeyOf(fromNodeId, toNodeId);
    store.settings.set(`graph-link:rejected:${pairKey}`, {
      edgeId,
      pairKey,
      relationId,
      fromNodeId,
      toNodeId,
      relation,
      scope: normalizeScope(scope) ?? { level: "task" },
      at: nowIso(),
    });
    reprojectOrDropEdge(store, edgeId, reason, changes);
    changes.add({ edgeIds: [edgeId] });
    return {
      removedInference: retired.length,
      relationStillActive: store.graph.getEdge(edgeId)?.status === "active",
    };
  }).result;
}

/** Retires those of the contributions that still hold, with their evidence; returns their ids. */
export function retireContributions(
  store: SqliteStoreImpl,
  contribIds: readonly string[],
  changes: ChangeAccumulator,
  at = nowIso(),
): string[] {
  const live = contribIds.filter((contribId) =>
    isOneOf(LIVE, store.contributions.get(contribId)?.status),
  );
  for (const contribId of live) {
    const evidenceIds = store.evidence.listByContrib(contribId).map(({ evidenceId }) => evidenceId);
    store.evidence.setStatus(evidenceIds, "retired");
    changes.add({ evidenceIds });
  }
  store.contributions.setStatus(live, "retired", at);
  return live;
}

/** An edge that nothing supports any more goes; its history stays. */
export function reprojectOrDropEdge(
  store: SqliteStoreImpl,
  edgeId: string,
  reason: string,
  changes: ChangeAccumulator,
): void {
  if (store.contributions.listByMemory("edge", edgeId, LIVE).length > 0) {
    reproject(store, "edge", edgeId, reason, changes);
  } else if (store.graph.getEdge(edgeId)) {
    store.graph.deleteEdge(edgeId);
    changes.add({ edgeIds: [edgeId] });
  }
}
