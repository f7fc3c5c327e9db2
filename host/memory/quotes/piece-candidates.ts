import { occurrences } from "./exact-match.ts";
import type { Span } from "./location.ts";
import { fourGrams, type QuotedText } from "./quoted-text.ts";

/** A shorter piece is only looked up as it stands. */
const FUZZY_PIECE = 10;
const MAX_EDIT_RATIO = 0.2;
const MAX_PLACES = 24;
const MAX_GRAM_PLACES = 50;
const MAX_ANCHORS = 6;
/** Anchors that are no further apart than this are one. */
const ANCHOR_WIDTH = 2;

/** Where a piece of a quote may stand in the normal form of a text: as it is, or else a little reworded. */
export function pieceCandidates(text: QuotedText, piece: string): Span[] {
  const { concat } = text.segments;
  const verbatim = occurrences(concat, piece, MAX_PLACES);
  if (verbatim.length > 0) return verbatim.map((start) => [start, start + piece.length]);
  if (piece.length < FUZZY_PIECE) return [];

  const maxEdit = Math.floor(piece.length * MAX_EDIT_RATIO);
  const places = fourGrams(piece).map((gram) => text.occurrencesOfGram(gram));
  // One edit spoils four groups at most, so a stretch of text with fewer of them can't hold the piece.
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

/** The likeliest starts of a reworded piece: those to which the places of most of its four-unit groups point. */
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
 * The stretch of a window that the whole piece resembles most, if that takes no more than `maxEdit`
 * changed, left out or added units.
 */
function fitAlign(piece: string, text: string, [from, to]: Span, maxEdit: number): Span | null {
  const width = to - from;
  // Row by row of the piece: what it costs to end at each column, and where that stretch starts.
  let costs = new Int32Array(width + 1);
  let starts = Int32Array.from(costs, (_, column) => column);
  let nextCosts = new Int32Array(width + 1);
  let nextStarts = new Int32Array(width + 1);
  for (let row = 1; row <= piece.length; row++) {
    const unit = piece.charCodeAt(row - 1);
    let least = row;
    nextCosts[0] = row;
    nextStarts[0] = 0;
    for (let column = 1; column <= width; column++) {
      const same = text.charCodeAt(from + column - 1) === unit;
      let cost = costs[column - 1]! + (same ? 0 : 1);
      let start = starts[column - 1]!;
      if (costs[column]! + 1 < cost) {
        cost = costs[column]! + 1;
        start = starts[column]!;
      }
      if (nextCosts[column - 1]! + 1 < cost) {
        cost = nextCosts[column - 1]! + 1;
        start = nextStarts[column - 1]!;
      }
      nextCosts[column] = cost;
      nextStarts[column] = start;
      if (cost < least) least = cost;
    }
    if (least > maxEdit) return null;
    [costs, nextCosts] = [nextCosts, costs];
    [starts, nextStarts] = [nextStarts, starts];
  }
  let end = 1;
  for (let column = 2; column <= width; column++) if (costs[column]! < costs[end]!) end = column;
  return width > 0 && costs[end]! <= maxEdit ? [from + starts[end]!, from + end] : null;
}
