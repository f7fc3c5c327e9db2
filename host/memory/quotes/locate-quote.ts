import type { ChunkRecord } from "#store";
import { matchQuote, type QuoteMatch } from "./exact-match.ts";
import type { QuoteLocation, QuotePart, Span } from "./location.ts";
import { matchQuoteLoose } from "./loose-match.ts";
import { QuotedText } from "./quoted-text.ts";

export type ChunkText = Pick<ChunkRecord, "chunkId" | "content">;

/** One chunk, or two neighbours read as one text. */
type Place = { chunks: ChunkText[]; text: QuotedText };

/**
 * Prepares chunks, given in reading order, for any number of quotes. Each call of the result finds the
 * one place where a quote stands: exactly rather than reworded, in one chunk rather than across two.
 */
export function quoteLocator(chunks: readonly ChunkText[]): (quote: string) => QuoteLocation {
  const single = chunks.map((chunk) => ({ chunks: [chunk], text: new QuotedText(chunk.content) }));
  const pairs = single.slice(1).map((second, index) => {
    const first = single[index]!;
    return {
      chunks: [...first.chunks, ...second.chunks],
      text: QuotedText.joined(first.text, second.text),
    };
  });
  return (quote) =>
    locateIn(single, quote, matchQuote) ??
    locateIn(pairs, quote, matchQuote) ??
    locateIn(single, quote, matchQuoteLoose) ??
    locateIn(pairs, quote, matchQuoteLoose) ?? { status: "unmatched", parts: [], fuzzy: false };
}

/** Finds a single quote; for several in the same chunks use `quoteLocator`. */
export function locateQuote(chunks: readonly ChunkText[], quote: string): QuoteLocation {
  return quoteLocator(chunks)(quote);
}

/** Null when the quote stands in none of the places. */
function locateIn(
  places: readonly Place[],
  quote: string,
  match: (text: QuotedText, quote: string) => QuoteMatch,
): QuoteLocation | null {
  let found: QuotePart[] | null = null;
  for (const { chunks, text } of places) {
    const result = match(text, quote);
    if (result.status === "unmatched") continue;
    const parts = result.status === "matched" ? partsOf(chunks, result.span) : [];
    // Of two neighbours, both must hold a part of the quote.
    if (result.status === "matched" && parts.length < chunks.length) continue;
    if (result.status === "ambiguous" || found) {
      return { status: "ambiguous", parts: [], fuzzy: false };
    }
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
