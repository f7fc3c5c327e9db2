import { describe, expect, test } from "vitest";
import type { SourceChunk } from "#api";
import { parseDialogLine, speakerColours } from "./dialog-line.ts";
import { centeredScrollTop } from "./highlight.ts";
import { mdBlocks } from "./md-blocks.ts";
import { blocksOf, lengthOf, textOf } from "./text-blocks.ts";

/** The text in chunks of 1,000 characters, whatever stands there, and in pages of 20 chunks. */
function pagesOf(text: string) {
  const chunks = text.match(/[^]{1,1000}/g)!.map((content, ordinal): SourceChunk => ({
    chunkId: `c${ordinal}`,
    ordinal,
    content,
    redacted: false,
    createdAt: null,
    continuesTurn: false,
    offsetMs: null,
  }));
  const pages = Object.values(Object.groupBy(chunks, ({ ordinal }) => Math.floor(ordinal / 20)));
  return pages.map((items) => ({ items: items! }));
}

describe("the blocks of a text", () => {
  test.each([
    ["short lines", "A line of the text.\n\n".repeat(5000)],
    ["lines longer than a page", `${"word ".repeat(9000)}\r\n`.repeat(3)],
  ])("are the text, and end at line breaks: %s", (_, text) => {
    const blocks = blocksOf(pagesOf(text)).map(textOf);
    expect(blocks.join("")).toBe(text);
    expect(blocks.length).toBeGreaterThan(2);
    expect(blocks.filter((block) => !block.endsWith("\n"))).toEqual([]);
  });

  test("break a line only when it is endless", () => {
    const lengths = blocksOf(pagesOf("x".repeat(250_000))).map(lengthOf);
    expect(lengths).toEqual([109_000, 109_000, 32_000]);
  });

  test("stay the same objects when a page is added", () => {
    const pages = pagesOf("A line of the text.\n".repeat(3000));
    const finished = blocksOf(pages.slice(0, 2)).slice(0, -1);
    const later = blocksOf(pages);
    expect(finished.map((block) => later.indexOf(block))).toEqual([0, 1, 2, 3]);
  });
});

test.each([
  ["[12:05] Host: welcome", null, ["12:05", "Host", "welcome"]],
  ["Host 12:05 welcome\nall", null, ["12:05", "Host", "welcome\nall"]],
  ["**Host**：welcome", 0, ["00:00", "Host", "welcome"]],
  ["\n我: see you at 12:30 tomorrow", 3_725_000, ["1:02:05", "我", "see you at 12:30 tomorrow"]],
  ["HTTPS://example.com", null, ["", "", "HTTPS://example.com"]],
])("%j is read as a turn", (content, offsetMs, [time, speaker, text]) => {
  expect(parseDialogLine(content, offsetMs)).toEqual({ time, speaker, text });
});

test("the user has the first colour, whoever speaks first", () => {
  const lines = ["Guest: hi", "nobody", "我: hello"].map((line) => parseDialogLine(line));
  expect(Object.fromEntries(speakerColours(lines))).toEqual({ 我: 0, Guest: 1 });
});

test("simple Markdown is read line by line", () => {
  const blocks = mdBlocks("# One\n\n  - item\n12. step\n### deep\n> a **b** c");
  expect(blocks.map(({ kind, marker, segs }) => [kind, marker, segs[0]!.text])).toEqual([
    ["h1", "", "One"],
    ["li", "·", "item"],
    ["ol", "12.", "step"],
    ["p", "", "### deep"],
    ["quote", "", "a "],
  ]);
  expect(blocks.at(-1)!.segs.map(({ bold }) => bold)).toEqual([false, true, false]);
});

test.each([
  [1000, 710],
  [-500, 0],
  [9000, 1600],
])("a quote at %i is centred as far as the view scrolls", (top, scrolled) => {
  const view = { top: 200, scrollTop: 100, scrollHeight: 2000, clientHeight: 400 };
  expect(centeredScrollTop({ top, height: 20 }, view)).toBe(scrolled);
});
