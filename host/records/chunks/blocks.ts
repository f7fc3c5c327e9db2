import type { ChunkUnit } from "./chunking.ts";
import { isSpace, lineEnd, skipSpace } from "./lines.ts";

/** A run of lines of a document that belong together, without its last line end. */
export type Block = {
  start: number;
  end: number;
  unit: ChunkUnit;
  lines: number;
  heading?: { level: number; title: string };
};

type LineKind = "blank" | "code" | "heading" | "table" | "list" | "quote" | "paragraph";

/** The blocks of a document in order, read in one pass; blank lines between them belong to none. */
export function* scanBlocks(text: string): Generator<Block> {
  let block: Block | null = null;
  let fence: string | null = null;

  for (let start = 0; start < text.length;) {
    const end = lineEnd(text, start);
    const inner = skipSpace(text, start, end);

    if (fence && block) {
      extend(block, end);
      if (text.startsWith(fence, inner)) {
        yield block;
        block = fence = null;
      }
    } else {
      const kind = kindOfLine(text, start, inner, end);
      if (block && (kind === block.unit || isListContinuation(block, kind, start, inner))) {
        extend(block, end);
      } else {
        if (block) yield block;
        block = kind === "blank" ? null : { start, end, unit: kind, lines: 1 };
        if (kind === "code") fence = text.slice(inner, inner + 3);
      }
      if (block && kind === "heading") {
        yield { ...block, heading: headingOf(text.slice(start, end)) };
        block = null;
      }
    }
    start = end + 1;
  }
  if (block) yield block;
}

function extend(block: Block, end: number): void {
  block.end = end;
  block.lines++;
}

/** An indented line goes on with the list above it, unless it is an item of its own. */
function isListContinuation(block: Block, kind: LineKind, start: number, inner: number): boolean {
  return block.unit === "list" && kind !== "blank" && inner - start >= 2;
}

/** `inner` is the line's first character that is no white space. */
function kindOfLine(text: string, start: number, inner: number, end: number): LineKind {
  if (inner === end) return "blank";
  const first = text[inner];
  if (first === "`" || first === "~") {
    return text.startsWith(first.repeat(3), inner) ? "code" : "paragraph";
  }
  if (first === "|") return "table";
  if (first === ">") return "quote";
  if (first === "#")
    return inner === start && isHeading(text, start, end) ? "heading" : "paragraph";
  return isListItem(text, inner, end) ? "list" : "paragraph";
}

function isHeading(text: string, start: number, end: number): boolean {
  let at = start;
  while (at < end && text[at] === "#") at++;
  return at - start <= 6 && isSpace(text.charCodeAt(at)) && skipSpace(text, at, end) < end;
}

function headingOf(line: string): { level: number; title: string } {
  const level = line.search(/[^#]/);
  return { level, title: line.slice(level).trim() };
}

function isListItem(text: string, inner: number, end: number): boolean {
  let at = inner;
  while (at < end && isDigit(text.charCodeAt(at))) at++;
  const mark = text[at] ?? "";
  if (!(at > inner ? ".)" : "-*+").includes(mark)) return false;
  return at + 1 < end && isSpace(text.charCodeAt(at + 1));
}

function isDigit(unit: number): boolean {
  return unit >= 48 && unit <= 57;
}
