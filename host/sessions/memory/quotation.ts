import type { ItemId } from "#harness";
import type { IngestTextSource } from "#memory-tools";
import { shorten } from "#text";
import type { ResolvedUserText } from "#tools";
import { asksToSkip, onlyAsks } from "./instructions.ts";

/** What the user said in one message. */
export interface UserText {
  itemId: ItemId;
  text: string;
}

/** The end is exclusive. */
type Span = [start: number, end: number];

/** What a model points at in a user's message, as the user wrote it; null when it can't be told for sure. */
export function resolveUserText(
  messages: readonly UserText[],
  source: IngestTextSource,
): ResolvedUserText | null {
  const { messageId, startAnchor, endAnchor } = source;
  const text = messages.find(({ itemId }) => itemId === messageId)?.text;
  const anchored = text === undefined ? null : anchoredSpan(text, source);
  if (text === undefined || !anchored) return null;
  const [from, to] = withLineMarks(text, anchored);
  const start = startAnchor ? from : afterInstruction(text, [from, to]);
  const end = endAnchor ? to : beforeInstruction(text, [start, to]);
  const quoted = text.slice(start, end);
  if (quoted.trim() === "") return null;
  const head = preview(text.slice(from, start));
  const tail = preview(text.slice(end, to));
  const trimmed = { ...(head && { head }), ...(tail && { tail }) };
  return { text: quoted, messageId, span: [start, end], ...((head || tail) && { trimmed }) };
}

const preview = (removed: string) => shorten(removed.trim(), 60, "…");

function anchoredSpan(text: string, { startAnchor, endAnchor }: IngestTextSource): Span | null {
  const start = startAnchor ? uniqueIndex(text, startAnchor) : 0;
  const last = endAnchor ? uniqueIndex(text, endAnchor) : text.length;
  const end = last + (endAnchor?.length ?? 0);
  const isSound =
    start >= 0 && last >= start && end > start && end >= start + (startAnchor?.length ?? 0);
  return isSound ? [start, end] : null;
}

/** The index of an anchor that occurs exactly once, else -1. Without an exact match, punctuation is compared loosely. */
function uniqueIndex(text: string, anchor: string): number {
  const [place, needle] = text.includes(anchor)
    ? [text, anchor]
    : [withPlainPunctuation(text), withPlainPunctuation(anchor)];
  const index = place.indexOf(needle);
  return place.includes(needle, index + 1) ? -1 : index;
}

/** Models mix up quotes and widths of characters. Every index stays valid. */
const withPlainPunctuation = (text: string) =>
  text
    .replace(/[\u201C-\u201F\u2033\u301D\u301E]/g, '"')
    .replace(/[\u2018-\u201B\u2032]/g, "'")
    .replaceAll("\u3000", " ")
    .replace(/[\uFF01-\uFF5E]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));

// Each mark can match in one way only, so that a long run of them causes no catastrophic backtracking.
const LINE_PREFIX_MARKS = /^[ \t]*(?:[#>][ \t]*|[-*+][ \t]+|\d{1,3}[.)][ \t]+)*[*_`~]*$/;
const LINE_SUFFIX_MARKS = /^[*_`~]*(?:[:：。.!！?？;；,，、)）」』】》"'”’]+[*_`~]*)?$/;

/** An anchor often leaves out the marks around a line's text: they belong to it. */
function withLineMarks(text: string, [start, end]: Span): Span {
  const lineStart = text.lastIndexOf("\n", start - 1) + 1;
  const isAfterMarks = start > 0 && LINE_PREFIX_MARKS.test(text.slice(lineStart, start));
  const [restOfLine = ""] = text.slice(end).split("\n", 1);
  const rest = restOfLine.replace(/(?<![ \t\r])[ \t\r]+$/, "");
  return [isAfterMarks ? lineStart : start, LINE_SUFFIX_MARKS.test(rest) ? end + rest.length : end];
}

/** Where the material begins after a first line like "Please save the following:". */
function afterInstruction(text: string, [start, end]: Span): number {
  const stretch = text.slice(start, end);
  const lineEnd = stretch.indexOf("\n");
  if (lineEnd < 0 || !onlyAsks(stretch.slice(0, lineEnd).trim())) return start;
  const material = start + stretch.length - stretch.slice(lineEnd).trimStart().length;
  return material < end ? material : start;
}

/** Where the material ends before a last paragraph like "Don't save this sentence". */
function beforeInstruction(text: string, [start, end]: Span): number {
  const stretch = text.slice(start, end).trimEnd();
  const gap = stretch.lastIndexOf("\n\n");
  if (gap < 0 || !asksToSkip(stretch.slice(gap).trim())) return end;
  const kept = stretch.slice(0, gap).trimEnd();
  return kept.trim() === "" ? end : start + kept.length;
}
