import { sliceText } from "#text";

/** Stands in a text for what was removed from it. */
export const TOMBSTONE = "■■■（已抹除）";

type Span = [start: number, end: number];

/** A span within the text, widened to whole characters. */
export function wholeSpan(text: string, start: number, end: number): Span {
  const from = Math.min(Math.max(start, 0), text.length);
  const to = Math.min(Math.max(end, from), text.length);
  // Cutting leaves out a character that the span divides, so it falls to the removed part.
  return [sliceText(text, 0, from).length, text.length - sliceText(text, to).length];
}

/** The text with the tombstone in place of a span; what lies beyond the text's ends doesn't count. */
export function redactText(text: string, start: number, end: number): string {
  const [from, to] = wholeSpan(text, start, end);
  return text.slice(0, from) + TOMBSTONE + text.slice(to);
}

export function overlap([start, end]: Span, [otherStart, otherEnd]: Span): boolean {
  return start < otherEnd && otherStart < end;
}

/** Where a span of a text lies once the tombstone has taken the place of another. */
export function spanAfterRedaction(span: Span, redacted: Span): Span {
  const [start, end] = span;
  const [from, to] = redacted;
  const grown = TOMBSTONE.length - (to - from);
  if (end <= from) return span;
  if (start >= to) return [start + grown, end + grown];
  return [Math.min(start, from), end > to ? end + grown : from + TOMBSTONE.length];
}
