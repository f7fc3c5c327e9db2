import {
  deriveRelationId,
  type ContributionRecord,
  type EdgeRecord,
  type SettingKey,
  type SqliteStoreImpl,
} from "#store";
import type { CallPolicy } from "#vocabulary";

/** What the user decided about a reference ("supports" or "contradicts") between two nodes. */
export type ReferenceDecision = {
  removed: boolean;
  /** The library revision that the decision produced: the latest decision holds. */
  revision: number;
  callPolicy: CallPolicy;
  /** The recorded operation. */
  snapshotId: string;
  operation: "remove" | "flip" | "restore";
};

/** The setting that keeps an edge's decision, also while no contribution of the edge is left. */
export function referenceDecisionKey(edge: EdgeEnds): SettingKey {
  const { fromNodeId, toNodeId, relation, scope } = edge;
  return `graph-growth:reference:${deriveRelationId(fromNodeId, toNodeId, relation, scope)}`;
}

export type EdgeEnds = Pick<EdgeRecord, "fromNodeId" | "toNodeId" | "relation" | "scope">;

/** The user's latest decision on an edge, from its setting and all its contributions; null without one. */
export function referenceDecisionFor(
  store: SqliteStoreImpl,
  edge: EdgeEnds,
  contributions: readonly ContributionRecord[],
): ReferenceDecision | null {
  if (edge.relation !== "supports" && edge.relation !== "contradicts") return null;
  let latest = store.settings.get(referenceDecisionKey(edge)) as ReferenceDecision | null;
  for (const { origin, status, assertion } of contributions) {
    const decision = assertion.attributes?.referenceDecision;
    if (origin !== "user" || status !== "active" || !isDecision(decision)) continue;
    if (!latest || decision.revision > latest.revision) latest = decision;
  }
  return latest;
}

function isDecision(value: unknown): value is ReferenceDecision {
  const decision = value as Partial<ReferenceDecision> | null | undefined;
  return typeof decision?.removed === "boolean" && Number.isFinite(decision.revision);
}
