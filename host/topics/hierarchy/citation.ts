import { restrictedChunk, type HitContext } from "#access";
import type { ContributionRecord, EdgeRecord, EvidenceRecord, SqliteStoreImpl } from "#store";
import { isOneOf } from "#vocabulary";
import { gateContext } from "../read-context.ts";

export const CITING = ["supports", "contradicts"] as const;

/** Whether readable text of a record says that one node supports or contradicts the other. */
export function isOriginalCitation(
  store: SqliteStoreImpl,
  edge: Pick<EdgeRecord, "edgeId" | "status" | "callPolicy" | "relation">,
  context: HitContext = gateContext(store),
): boolean {
  const { edgeId, status, callPolicy, relation } = edge;
  if (status !== "active" || callPolicy !== "normal" || !isOneOf(CITING, relation)) return false;
  const isReadableQuote = ({ kind, status, matchStatus, chunkId }: EvidenceRecord) =>
    kind === "quote" &&
    status === "active" &&
    matchStatus === "matched" &&
    chunkId !== null &&
    store.chunks.get(chunkId) !== null &&
    !restrictedChunk(context, chunkId);
  return store.contributions
    .listByMemory("edge", edgeId, ["active", "provisional"])
    .filter((contribution) => !isDiscovered(contribution) && !linkPhaseOf(contribution))
    .some(({ contribId }) => store.evidence.listByContrib(contribId).some(isReadableQuote));
}

/** Whether a contribution stems from an agent's answer; older libraries name the audit `discovery`. */
export function isDiscovered({ assertion: { attributes } }: ContributionRecord): boolean {
  return Boolean(attributes?.graphDiscovery ?? attributes?.discovery);
}

/** The phase in which the older linking inferred a contribution, if it did. */
export function linkPhaseOf({ assertion }: ContributionRecord): string | undefined {
  return (assertion.attributes?.graphLink as { phase?: string } | null | undefined)?.phase;
}
