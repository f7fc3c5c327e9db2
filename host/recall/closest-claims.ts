import type { ClaimView, MemoryHit } from "#memory-tools";
import { countHits } from "#store";
import { withClaims } from "./candidate.ts";

/**
 * Of something that every record speaks of there are hundreds of claims. With all of them one hit would
 * take the place of every other in what an agent can read.
 */
const MOST_CLAIMS = 12;

/** What is asked for: its words, and the claims that are near to it in meaning. */
export type Question = { terms: readonly string[]; nearClaims: ReadonlySet<string> };

/** The hit with the claims that are closest to the question, the newer ones first among equals. */
export function withClosestClaims(hit: MemoryHit, { terms, nearClaims }: Question): MemoryHit {
  if (hit.type === "chunk" || hit.claims.length <= MOST_CLAIMS) return hit;
  if (hit.type === "node" && hit.assetClass === "nav") return hit;
  const closeness = (claim: ClaimView) =>
    (nearClaims.has(claim.contribId) ? terms.length : 0) + countHits(terms, claim.description);
  const closest = hit.claims
    .map((claim, age) => ({ claim, age, closeness: closeness(claim) }))
    .toSorted((a, b) => b.closeness - a.closeness || b.age - a.age)
    .slice(0, MOST_CLAIMS)
    .toSorted((a, b) => a.age - b.age);
  return withClaims(
    hit,
    closest.map(({ claim }) => claim),
  );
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
