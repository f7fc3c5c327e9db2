import type { Span } from "./location.ts";

/** How many characters on either side tell a passage from others with the same words. */
const CONTEXT = 20;

/** Where a passage of a text stands in another version of it; null when that lacks it or its surroundings. */
export function samePassage(
  text: string,
  [from, to]: Span,
  other: string,
  context = CONTEXT,
): Span | null {
  const begin = Math.max(0, from - context);
  const at = other.indexOf(text.slice(begin, to + context));
  return at < 0 ? null : [at + from - begin, at + to - begin];
}
