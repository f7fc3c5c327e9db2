import type { SourceChunk } from "#api";

/** Some chunks of a text that follow each other. */
export interface TextPage {
  items: readonly Pick<SourceChunk, "chunkId" | "content">[];
}

/** A stretch of one chunk; `offset` is where it begins in the chunk's text. */
interface TextRun {
  chunkId: string;
  offset: number;
  text: string;
  /** What is drawn in place of the text. */
  shown?: string;
}

/** Whole lines of a text, which the browser lays out only when they come into view. */
export type TextBlock = readonly TextRun[];

/** What a page adds: its finished blocks, and the lines that the next page goes on with. */
interface CutPage {
  blocks: TextBlock[];
  rest: TextBlock;
}

/** From so many characters on, a block ends at the next line break. */
const BLOCK_CHARS = 8000;
/** A line with more characters than this is broken at the end of a chunk. */
const LONGEST_LINE = 100_000;

export const textOf = (block: TextBlock): string => block.map(({ text }) => text).join("");
export const lengthOf = (block: TextBlock): number =>
  block.reduce((sum, { text }) => sum + text.length, 0);

/** Cuts a page's chunks into blocks, after the `rest` of the page before. No character is added or lost. */
function cutPage(rest: TextBlock, chunks: TextPage["items"]): CutPage {
  const blocks: TextBlock[] = [];
  let open = [...rest];
  let length = lengthOf(rest);
  for (const { chunkId, content } of chunks) {
    for (let offset = 0; offset < content.length;) {
      const lineBreak = content.indexOf("\n", offset + Math.max(0, BLOCK_CHARS - length));
      const end = lineBreak < 0 ? content.length : lineBreak + 1;
      open.push({ chunkId, offset, text: content.slice(offset, end) });
      length += end - offset;
      offset = end;
      // There is no line break after the block's first BLOCK_CHARS characters, so the rest is one line.
      if (lineBreak >= 0 || length > BLOCK_CHARS + LONGEST_LINE) {
        blocks.push(open);
        [open, length] = [[], 0];
      }
    }
  }
  return { blocks, rest: open };
}

const cuts = new WeakMap<object, { after: TextBlock; cut: CutPage }>();
const NOTHING: TextBlock = [];

/** The blocks of all pages. A page is cut once, so its blocks keep their identity while more pages arrive. */
export function blocksOf(pages: readonly TextPage[]): TextBlock[] {
  const blocks: TextBlock[] = [];
  let rest = NOTHING;
  for (const page of pages) {
    const known = cuts.get(page);
    const cut = known?.after === rest ? known.cut : cutPage(rest, page.items);
    cuts.set(page, { after: rest, cut });
    blocks.push(...cut.blocks);
    rest = cut.rest;
  }
  return rest.length > 0 ? [...blocks, rest] : blocks;
}
