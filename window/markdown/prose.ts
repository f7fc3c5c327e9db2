import remarkParse from "remark-parse";
import { parseMarkdownIntoBlocks } from "streamdown/core";
import { unified } from "unified";
import { remarkPlugins } from "./remark-plugins.ts";

const parser = unified().use(remarkParse).use(remarkPlugins);

interface SyntaxNode {
  type: string;
  position?: { start: { offset?: number }; end: { offset?: number } };
  children?: SyntaxNode[];
}

type Range = [start: number, end: number];

function codeIn({ type, position, children = [] }: SyntaxNode): Range[] {
  const isCode = type === "code" || type === "inlineCode";
  return isCode ? [[position!.start.offset!, position!.end.offset!]] : children.flatMap(codeIn);
}

/** A growing reply is looked at many times a second, and only its last block changes. */
const parsedBlocks = new Map<string, Range[]>();
const KEPT_BLOCKS = 500;

function codeRanges(block: string): Range[] {
  const ranges = parsedBlocks.get(block) ?? codeIn(parser.parse(block));
  // The map's order is that of the last use.
  parsedBlocks.delete(block);
  parsedBlocks.set(block, ranges);
  if (parsedBlocks.size > KEPT_BLOCKS) parsedBlocks.delete(parsedBlocks.keys().next().value!);
  return ranges;
}

const MAY_HOLD_CODE = /`|~~~| {4}|\t/;

/**
 * Changes the prose of a Markdown text and leaves its code as it is. Code is what the renderer takes for
 * code: the text is cut into the renderer's blocks and read by its parser, but only where `concerns` holds.
 */
export function mapProse(
  text: string,
  concerns: (text: string) => boolean,
  change: (prose: string) => string,
): string {
  if (!concerns(text)) return text;
  if (!MAY_HOLD_CODE.test(text)) return change(text);

  function inBlock(block: string): string {
    let result = "";
    let done = 0;
    for (const [start, end] of MAY_HOLD_CODE.test(block) ? codeRanges(block) : []) {
      result += change(block.slice(done, start)) + block.slice(start, end);
      done = end;
    }
    return result + change(block.slice(done));
  }
  return parseMarkdownIntoBlocks(text)
    .map((block) => (concerns(block) ? inBlock(block) : block))
    .join("");
}
