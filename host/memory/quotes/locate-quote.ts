import type { ChunkRecord } from "#store";
import { matchQuote, type QuoteMatch } from "./exact-match.ts";
import type { QuoteLocation, QuotePart, Span } from "./location.ts";
import { matchQuoteLoose } from "./loose-match.ts";
import { QuotedText } from "./quoted-text.ts";

export type ChunkText = Pick<ChunkRecord, "chunkId" | "content">;

/** One chunk, or two neighbours read as one text. */
type Place = { chunks: ChunkText[]; text: QuotedText };

/** `exactOnly`: a quote that is worded differently counts as not found, which is quick in any record. */
export type LocateOptions = { exactOnly?: boolean };

/** The line with which a stored conversation begins. Its title mostly repeats the first words that were said. */
const TITLE_LINE = /^会话「.*\s*$/;

/**
 * Prepares chunks, given in reading order, for any number of quotes. Each call of the result finds the
 * one place where a quote stands: exactly rather than reworded, in one chunk rather than across two.
 */
export function quoteLocator(
  chunks: readonly ChunkText[],
  { exactOnly = false }: LocateOptions = {},
): (quote: string) => QuoteLocation {
  const isTitle = ({ content }: ChunkText) => TITLE_LINE.test(content);
  const alone = (chunk: ChunkText) => ({ chunks: [chunk], text: new QuotedText(chunk.content) });
  const titles = chunks.filter(isTitle).map(alone);
  const single = chunks.filter((chunk) => !isTitle(chunk)).map(alone);
  const pairs = single.slice(1).map((second, index) => {
    const first = single[index]!;
    return {
      chunks: [...first.chunks, ...second.chunks],
      text: QuotedText.joined(first.text, second.text),
    };
  });
  const matches = exactOnly ? [matchQuote] : [matchQuote, matchQuoteLoose];
  return (quote) => {
    for (const match of matches) {
      const found = locateIn(single, quote, match) ?? locateIn(pairs, quote, match);
      if (found) return found;
    }
    return locateIn(titles, quote, matchQuote) ?? { status: "unmatched", parts: [], fuzzy: false };
  };
}

/** Finds a single quote; for several in the same chunks use `quoteLocator`. */
export function locateQuote(
  chunks: readonly ChunkText[],
  quote: string,
  options?: LocateOptions,
): QuoteLocation {
  return quoteLocator(chunks, options)(quote);
}

const AMBIGUOUS: QuoteLocation = { status: "ambiguous", parts: [], fuzzy: false };

/** Null when the quote stands in none of the places. */
function locateIn(
  places: readonly Place[],
  quote: string,
  match: (text: QuotedText, quote: string) => QuoteMatch,
): QuoteLocation | null {
  let found: QuotePart[] | null = null;
  for (const { chunks, text } of places) {
    const span = match(text, quote);
    if (span === "unmatched") continue;
    if (span === "ambiguous") return AMBIGUOUS;
    const parts = partsOf(chunks, span);
    // Of two neighbours read as one text, only matches across their boundary count.
    if (parts.length < chunks.length) continue;
    if (found) return AMBIGUOUS;
    found = parts;
  }
  return found && { status: "matched", parts: found, fuzzy: match === matchQuoteLoose };
}

/** Cuts a span of several chunks in a row into the part of each. */
function partsOf(chunks: readonly ChunkText[], [start, end]: Span): QuotePart[] {
  let offset = 0;
  const parts: QuotePart[] = [];
  for (const { chunkId, content } of chunks) {
    const from = Math.max(0, start - offset);
    const to = Math.min(content.length, end - offset);
    if (from < to) parts.push({ chunkId, span: [from, to], quote: content.slice(from, to) });
    offset += content.length;
  }
  return parts;
}
