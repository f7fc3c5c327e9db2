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

/** A part of a block that is not read as Markdown. */
interface RawPart {
  type: "code" | "html";
  start: number;
  end: number;
}

/** What may hold a block of HTML. Elsewhere only the tags themselves are HTML, and the words between are not. */
const AROUND_BLOCKS = new Set(["root", "blockquote", "listItem"]);

function rawPartsIn({ type: parent, children = [] }: SyntaxNode): RawPart[] {
  return children.flatMap((node) => {
    const isCode = node.type === "code" || node.type === "inlineCode";
    const isHtml = node.type === "html" && AROUND_BLOCKS.has(parent);
    if (!isCode && !isHtml) return rawPartsIn(node);
    const { start, end } = node.position!;
    return [{ type: isCode ? "code" : "html", start: start.offset!, end: end.offset! }];
  });
}

/** A growing reply is looked at many times a second, and only its last block changes. */
const parsedBlocks = new Map<string, RawPart[]>();
/** More than a very long reply has: with fewer, none would still be known when the reply is looked at again. */
const KEPT_BLOCKS = 10_000;
/** What the last block was; only its newest state is kept, since each holds the whole text of its time in memory. */
let lastBlock = "";

function rawParts(block: string, isLast: boolean): RawPart[] {
  const parts = parsedBlocks.get(block) ?? rawPartsIn(parser.parse(block));
  if (isLast && block !== lastBlock) {
    parsedBlocks.delete(lastBlock);
    lastBlock = block;
  }
  // The map begins with the block that was used longest ago.
  parsedBlocks.delete(block);
  parsedBlocks.set(block, parts);
  if (parsedBlocks.size > KEPT_BLOCKS) parsedBlocks.delete(parsedBlocks.keys().next().value!);
  return parts;
}

const MAY_HOLD_RAW = /[`<\t]|~~~| {4}/;

/**
 * Changes the prose of a Markdown text and leaves its code as it is; `change` is told which words stand in a
 * block of HTML. Both are what the renderer takes for them: the text is cut into the renderer's blocks and
 * read by its parser, but only where `concerns` holds.
 */
export function mapProse(
  text: string,
  concerns: (text: string) => boolean,
  change: (prose: string, isHtml: boolean) => string,
): string {
  if (!concerns(text)) return text;
  if (!MAY_HOLD_RAW.test(text)) return change(text, false);

  function inBlock(block: string, isLast: boolean): string {
    let result = "";
    let done = 0;
    for (const { type, start, end } of MAY_HOLD_RAW.test(block) ? rawParts(block, isLast) : []) {
      const raw = block.slice(start, end);
      result +=
        change(block.slice(done, start), false) + (type === "html" ? change(raw, true) : raw);
      done = end;
    }
    return result + change(block.slice(done), false);
  }
  return parseMarkdownIntoBlocks(text)
    .map((block, at, all) => (concerns(block) ? inBlock(block, at === all.length - 1) : block))
    .join("");
}
