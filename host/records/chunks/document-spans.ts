import { type Block, scanBlocks } from "./blocks.ts";
import type { Span } from "./chunking.ts";
import { cutBySoftLimit } from "./cut.ts";

/** Sections of whole blocks, each under its headings and, where the blocks allow, of the soft limit's size. */
export function* documentSpans(
  text: string,
  softLimit: number,
  hardLimit: number,
): Generator<Span> {
  const headings: { level: number; title: string }[] = [];
  let current: Span | null = null;
  let onlyHeadings = false;

  for (const { heading, start, end, unit } of sizedBlocks(text, softLimit, hardLimit)) {
    const level = heading?.level ?? Infinity;
    while ((headings.at(-1)?.level ?? 0) >= level) headings.pop();
    if (heading) headings.push(heading);

    if (current && (onlyHeadings || (!heading && hasRoom(current, end, softLimit)))) {
      current.end = end;
      if (heading) current.path = headings.map(({ title }) => title);
    } else {
      if (current) yield current;
      current = { start, end, unit, path: headings.map(({ title }) => title) };
    }
    onlyHeadings = heading !== undefined;
  }
  if (current) yield current;
}

/** A small span takes the next block in however long that is. */
function hasRoom(span: Span, end: number, softLimit: number): boolean {
  return span.end - span.start < Math.floor(softLimit / 4) || end - span.start <= softLimit;
}

/** Whole blocks up to the hard limit; a longer one, or a long paragraph of several lines, in pieces. */
function* sizedBlocks(text: string, softLimit: number, hardLimit: number): Generator<Block> {
  for (const block of scanBlocks(text)) {
    const length = block.end - block.start;
    const isLongProse = block.unit === "paragraph" && block.lines >= 4;
    if (length <= softLimit || (length <= hardLimit && !isLongProse)) {
      yield block;
      continue;
    }
    for (const piece of cutBySoftLimit(text, block.start, block.end, softLimit)) {
      yield { ...piece, unit: block.unit, lines: block.lines };
    }
  }
}
