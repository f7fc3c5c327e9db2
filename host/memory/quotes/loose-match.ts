import { normalizeForMatch } from "#text";
import { bestChain, follows, type Piece } from "./chain.ts";
import type { QuoteMatch } from "./exact-match.ts";
import type { Span } from "./location.ts";
import { pieceCandidates } from "./piece-candidates.ts";
import { GRAM, originalSpan, type QuotedText } from "./quoted-text.ts";

/** Shorter quotes match too many places; longer ones take too long. In normalised units, as all lengths here. */
const MIN_QUOTE = 10;
const MAX_QUOTE = 600;
const MIN_PIECE = 2;
/** A piece that isn't found is cut in two, once, unless it is too long to try every cut. */
const MIN_HALF = 6;
const MAX_SPLIT_PIECE = 120;
/** The share of a quote that must be found. */
const MIN_COVER = 0.8;

const PIECE_END = /[…。、!?;,:.'"()[\]「」『』“”【】《》—–-]+/;
const EDGE = "[\\s。、!?;,:.'\"()[\\]！？；，：（）「」『』“”【】《》—–-]+";
const LEADING = new RegExp(`^${EDGE}`);
const TRAILING = new RegExp(`${EDGE}$`);

/**
 * The one place where a text has a quote with a few words changed, other punctuation or parts left out.
 * Only for quotes that it doesn't have exactly.
 */
export function matchQuoteLoose(text: QuotedText, quote: string): QuoteMatch {
  const needle = normalizeForMatch(quote);
  if (needle.length < MIN_QUOTE || needle.length > MAX_QUOTE) return "unmatched";
  const parts = needle.split(PIECE_END).filter((part) => part.length >= MIN_PIECE);
  const enough = parts.join("").length * MIN_COVER;
  const found = bestChain(findPieces(text, parts, enough), enough);
  if (!found || found.chain.covered < enough) return "unmatched";
  if (found.rival) return "ambiguous";
  return withoutEdges(text.content, originalSpan(text.segments, found.chain.span));
}

/** Gives up as soon as too little of the quote can still be found. */
function findPieces(text: QuotedText, parts: readonly string[], enough: number): Piece[] {
  const pieces: Piece[] = [];
  let reachable = parts.join("").length;
  for (const part of parts) {
    const found = findPiece(text, part);
    if (found.length === 0) reachable -= part.length;
    if (reachable < enough) return [];
    pieces.push(...found);
  }
  return pieces;
}

function findPiece(text: QuotedText, part: string): Piece[] {
  const candidates = pieceCandidates(text, part);
  if (candidates.length > 0) return [{ length: part.length, candidates }];
  const canSplit = part.length >= 2 * MIN_HALF && part.length <= MAX_SPLIT_PIECE;
  return canSplit ? splitOnce(text, part) : [];
}

const isShared = (places: readonly number[]) => places.length > 0;

/**
 * The two halves of a piece with something between them in the text. Of all cuts the one with the
 * narrowest gap: the first that works may lead to a later place of the second half.
 */
function splitOnce(text: QuotedText, piece: string): Piece[] {
  let halves: Piece[] = [];
  let narrowest = Infinity;
  // Only a half that has a 4-gram in common with the text can be found in it.
  const places = text.placesOfGrams(piece);
  const firstCut = Math.max(MIN_HALF, places.findIndex(isShared) + GRAM);
  const lastCut = Math.min(piece.length - MIN_HALF, places.findLastIndex(isShared));
  for (let cut = firstCut; cut <= lastCut; cut++) {
    const heads = pieceCandidates(text, piece.slice(0, cut), places.slice(0, cut - GRAM + 1));
    if (heads.length === 0) continue;
    const tails = pieceCandidates(text, piece.slice(cut), places.slice(cut));
    for (const [, end] of heads) {
      for (const [start] of tails) {
        if (start - end >= narrowest || !follows(start, end)) continue;
        narrowest = start - end;
        halves = [
          { length: cut, candidates: heads },
          { length: piece.length - cut, candidates: tails },
        ];
      }
    }
  }
  return halves;
}

/** Without white space and punctuation at both ends, unless there is nothing else. */
function withoutEdges(text: string, [start, end]: Span): Span {
  const found = text.slice(start, end);
  const leading = LEADING.exec(found)?.[0].length ?? 0;
  const trailing = TRAILING.exec(found)?.[0].length ?? 0;
  return leading === found.length ? [start, end] : [start + leading, end - trailing];
}
