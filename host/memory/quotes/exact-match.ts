import { normalizeForMatch } from "#text";
import type { Span } from "./location.ts";
import { isBoundary, originalSpan, type QuotedText } from "./quoted-text.ts";

/** Where a quote stands in one text. */
export type QuoteMatch = Span | "ambiguous" | "unmatched";

/** Where `part` stands in a text, overlapping places included, at most `limit` of them. */
export function occurrences(text: string, part: string, limit: number): number[] {
  const found: number[] = [];
  let at = text.indexOf(part);
  while (at >= 0 && found.length < limit) {
    found.push(at);
    at = text.indexOf(part, at + 1);
  }
  return found;
}

/** The one place where a text has the quote word for word, or else in its normal form. */
export function matchQuote(text: QuotedText, quote: string): QuoteMatch {
  if (!quote || !text.content) return "unmatched";
  const [verbatim, second] = occurrences(text.content, quote, 2);
  if (second !== undefined) return "ambiguous";
  if (verbatim !== undefined) return [verbatim, verbatim + quote.length];

  const needle = normalizeForMatch(quote);
  if (!needle || !text.normal.includes(needle)) return "unmatched";
  const [found, another] = wholeOccurrences(text, needle);
  if (another) return "ambiguous";
  if (!found) return "unmatched";
  // A character by itself can have another normal form than within its text.
  return normalizeForMatch(text.content.slice(...found)) === needle ? found : "unmatched";
}

/** The first two places of a normalised quote that begin and end with a whole character of the text. */
function wholeOccurrences({ segments }: QuotedText, needle: string): Span[] {
  const found: Span[] = [];
  let at = segments.concat.indexOf(needle);
  while (at >= 0 && found.length < 2) {
    const end = at + needle.length;
    if (isBoundary(segments, at) && isBoundary(segments, end)) {
      found.push(originalSpan(segments, [at, end]));
    }
    at = segments.concat.indexOf(needle, at + 1);
  }
  return found;
}
