import { hitContext } from "#access";
import { countHits } from "#store";
import { readRecallCandidate } from "./candidate.ts";
import type { RecallEnvironment, RecallRequest } from "./request.ts";

const KINDS = ["chunk", "node", "event"] as const;
/**
 * Of each kind so many of the oldest and of the newest texts with a term are read before it counts as one that
 * the reader can't see.
 */
const MOST_READ = 100;

/**
 * The terms that stand in anything an outside tool may see. It is answered as if the others stood nowhere:
 * otherwise the order and the number of its hits would tell which words withheld memories hold.
 */
export function visibleTerms(
  environment: RecallEnvironment,
  request: RecallRequest,
  terms: readonly string[],
): string[] {
  if (!environment.external) return [...terms];
  // Nothing is withheld from this purpose that another one shows.
  const anything = { ...request, scope: "all", purpose: "source_lookup", filters: {} } as const;
  const reader = hitContext(environment, anything.purpose, true);
  const isVisible = (term: string) =>
    KINDS.some((kind) =>
      reader.store.search.idsWith(kind, term, MOST_READ).some((memoryId) => {
        const found = readRecallCandidate(reader, anything, { kind, memoryId });
        return found?.allowed === true && countHits([term], found.visibleText) > 0;
      }),
    );
  return terms.filter(isVisible);
}
