import type { Span } from "./location.ts";

/** Part of a quote with the places where it may stand in the normal form of a text. */
export type Piece = { length: number; candidates: Span[] };

/** Pieces in a row: how much of the quote they cover, and the stretch of text from first to last. */
export type Chain = { covered: number; span: Span };

const MAX_GAP = 120;
const MAX_OVERLAP = 2;

/** Whether something that starts here may follow something that ends there. */
export function follows(start: number, end: number): boolean {
  return start - end >= -MAX_OVERLAP && start - end <= MAX_GAP;
}

/**
 * The longest chain of pieces in their order; pieces may be left out. `rival` tells whether another
 * place covers as much as `enough`, so that nobody can say which of the two is meant.
 */
export function bestChain(
  pieces: readonly Piece[],
  enough: number,
): { chain: Chain; rival: boolean } | null {
  const chains: Chain[] = [];
  for (const { length, candidates } of pieces) {
    const earlier = chains.slice();
    for (const [start, end] of candidates) {
      let best: Chain = { covered: length, span: [start, end] };
      for (const { covered, span } of earlier) {
        if (covered + length <= best.covered || !follows(start, span[1])) continue;
        best = { covered: covered + length, span: [span[0], end] };
      }
      chains.push(best);
    }
  }
  const [chain, ...others] = chains.toSorted(
    (a, b) => b.covered - a.covered || a.span[0] - b.span[0],
  );
  if (!chain) return null;
  const [from, to] = chain.span;
  const rival = others.some(
    ({ covered, span: [start, end] }) => covered >= enough && (end <= from || start >= to),
  );
  return { chain, rival };
}
