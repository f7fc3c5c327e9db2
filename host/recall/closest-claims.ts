import type { ClaimView, MemoryHit } from "#memory-tools";
import { countHits } from "#store";
import { isGivenUp, withClaims } from "./candidate.ts";

// What every record speaks of has hundreds of claims, and what a long book speaks of hundreds of quotes.
// With all of them one hit would take the place of every other in what an agent can read.
const MOST_CLAIMS = 12;
const MOST_QUOTES = 8;

/** What is asked for: its words, and the claims that are near to it in meaning. */
type Question = { terms: readonly string[]; nearClaims: ReadonlySet<string> };

/** The hit with the claims, and their quotes, that are closest to the question; the user's own come first. */
export function withClosestClaims(hit: MemoryHit, { terms, nearClaims }: Question): MemoryHit {
  if (hit.type === "chunk") return hit;
  const isShort = hit.claims.every(({ evidenceIds }) => evidenceIds.length <= MOST_QUOTES);
  if (isShort && hit.claims.length <= MOST_CLAIMS) return hit;

  const quotes = new Map(hit.evidence.map(({ evidenceId, quote }) => [evidenceId, quote]));
  const closeness = ({ contribId, description }: ClaimView) =>
    (nearClaims.has(contribId) ? terms.length : 0) + countHits(terms, description);
  // More than any closeness can be.
  const ownWeight = 2 * terms.length + 1;
  const weight = (claim: ClaimView) =>
    (isUsersOwn(claim) && !isGivenUp(hit, claim) ? ownWeight : 0) + closeness(claim);
  const claims = closest(hit.claims, MOST_CLAIMS, weight).map((claim) => ({
    ...claim,
    evidenceIds: closest(claim.evidenceIds, MOST_QUOTES, (id) =>
      countHits(terms, quotes.get(id) ?? ""),
    ),
  }));
  const narrowed = withClaims(hit, claims);
  // A topic's text has a line for each member, and that is what is read of it.
  const isTopic = hit.type === "node" && hit.assetClass === "nav";
  return isTopic ? { ...hit, claims, evidence: narrowed.evidence } : narrowed;
}

/** A view of the user's, or a correction. */
function isUsersOwn({ origin, opinionState }: ClaimView): boolean {
  return origin === "user" || opinionState === "self";
}

/** The closest items in their order; among equals the newer ones, which stand last. */
function closest<T>(items: readonly T[], most: number, closeness: (item: T) => number): T[] {
  if (items.length <= most) return [...items];
  return items
    .map((item, age) => ({ item, age, closeness: closeness(item) }))
    .toSorted((a, b) => b.closeness - a.closeness || b.age - a.age)
    .slice(0, most)
    .toSorted((a, b) => a.age - b.age)
    .map(({ item }) => item);
}

/** Tells the model what is left out, so that it doesn't take the claims for all there are. */
export function leftOutNote(whole: MemoryHit, given: MemoryHit): string[] {
  if (whole.type === "chunk" || given.type === "chunk") return [];
  const { length } = whole.claims;
  if (length === given.claims.length) return [];
  const name = whole.type === "node" ? whole.name : whole.title;
  return [
    `「${name}」共有 ${length} 条说法,这里只有与问题最接近的 ${given.claims.length} 条;换个说法再问可以看到别的`,
  ];
}
