import type { MemberRef } from "#access";
import type { SqliteStoreImpl } from "#store";
import type { Tier } from "../hierarchy/rules.ts";

/** Followed by the tier: the groups that the last pass found, whether they are topics yet or not. */
export const CANDIDATES = "graph-growth:semantic-candidates:";
/** The setting that says which members and topics the last complete pass has seen. */
export const FINGERPRINT = "graph-growth:semantic-fingerprint";

export type SemanticCandidate = {
  /** Of the topic that the group is, or will be. */
  nodeId: string;
  tier: Tier;
  refs: MemberRef[];
  /** The keys of the members at the time of `stableSince`. Absent: those of `refs`. */
  baseline?: string[];
  stableSince: string;
  materialized: boolean;
};

export function storedCandidates(store: SqliteStoreImpl, tier: Tier): SemanticCandidate[] {
  const candidates = store.settings.get(`${CANDIDATES}${tier}`);
  return Array.isArray(candidates) ? (candidates as SemanticCandidate[]) : [];
}
