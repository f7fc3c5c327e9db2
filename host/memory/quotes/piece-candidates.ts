import { occurrences } from "./exact-match.ts";
import type { Span } from "./location.ts";
import type { QuotedText } from "./quoted-text.ts";

/** A shorter piece is only searched for word for word. */
const FUZZY_PIECE = 10;
const MAX_EDIT_RATIO = 0.2;
const MAX_PLACES = 24;
const MAX_GRAM_PLACES = 50;
const MAX_ANCHORS = 6;
/** Anchors that are no further apart than this count as one. */
const ANCHOR_WIDTH = 2;

/**
 * Where a piece of a quote may stand in the normal form of a text: as it is, or else a little reworded.
 * `places` are those of its 4-grams.
 */
export function pieceCandidates(
  text: QuotedText,
  piece: string,
  places = text.placesOfGrams(piece),
): Span[] {
  const { concat } = text.segments;
  const verbatim = occurrences(concat, piece, MAX_PLACES);
  if (verbatim.length > 0) return verbatim.map((start) => [start, start + piece.length]);
  if (piece.length < FUZZY_PIECE) return [];

  const maxEdit = Math.floor(piece.length * MAX_EDIT_RATIO);
  // One edit changes at most four 4-grams, so a stretch of text that lacks more of them can't hold the piece.
  const mayHold = ([from, to]: Span) =>
    places.filter((found) => found.some((place) => place >= from && place < to)).length >=
    places.length - 4 * maxEdit;
  if (!mayHold([0, concat.length])) return [];
  return anchorsOf(places)
    .map((start): Span => [
      Math.max(0, start - maxEdit),
      Math.min(concat.length, start + piece.length + maxEdit),
    ])
    .filter(mayHold)
    .map((window) => fitAlign(piece, concat, window, maxEdit))
    .filter((span) => span !== null);
}

/** The likeliest starts of a reworded piece. Each place of one of its 4-grams is a vote for a start. */
function anchorsOf(places: readonly (readonly number[])[]): number[] {
  const votes = new Map<number, number>();
  places.forEach((found, offset) => {
    for (const place of found.slice(0, MAX_GRAM_PLACES)) {
      votes.set(place - offset, (votes.get(place - offset) ?? 0) + 1);
    }
  });
  const byVotes = [...votes].toSorted(([a, votesA], [b, votesB]) => votesB - votesA || a - b);
  const anchors: number[] = [];
  for (const [start] of byVotes) {
    if (anchors.some((anchor) => Math.abs(anchor - start) <= ANCHOR_WIDTH)) continue;
    anchors.push(start);
    if (anchors.length === MAX_ANCHORS) break;
  }
  return anchors;
}

/**
 * The stretch of a window with the smallest edit distance to the whole piece (Sellers' algorithm); null
 * when that distance exceeds `maxEdit`.
 */
function fitAlign(piece: string, text: string, [from, to]: Span, maxEdit: number): Span | null {
  // One column of the distance table for each unit of the text: per prefix of the piece, the distance of the
  // best stretch that ends there, and its start. Below row `last` all distances exceed `maxEdit`.
  const costs = Int32Array.from({ length: piece.length + 1 }, (_, row) => row);
  const starts = new Int32Array(piece.length + 1).fill(from);
  let last = maxEdit;
  let best: Span | null = null;
  let least = maxEdit + 1;
  for (let end = from + 1; end <= to; end++) {
    const unit = text.charCodeAt(end - 1);
    let diagonal = 0;
    let diagonalStart = end - 1;
    starts[0] = end;
    last = Math.min(last + 1, piece.length);
    for (let row = 1; row <= last; row++) {
      let cost = diagonal + (piece.charCodeAt(row - 1) === unit ? 0 : 1);
      let start = diagonalStart;
      diagonal = costs[row]!;
      diagonalStart = starts[row]!;
      if (costs[row - 1]! + 1 < cost) {
        cost = costs[row - 1]! + 1;
        start = starts[row - 1]!;
      }
      if (diagonal + 1 < cost) {
        cost = diagonal + 1;
        start = diagonalStart;
      }
      costs[row] = cost;
      starts[row] = start;
    }
    while (costs[last]! > maxEdit) last--;
    if (last === piece.length && costs[last]! < least) {
      least = costs[last]!;
      best = [starts[last]!, end];
    }
  }
  return best;
}
