import { expect, test } from "vitest";
import { chunkStructured } from "../index.ts";

const joined = (chunks: { content: string }[]) => chunks.map((chunk) => chunk.content).join("");
const paragraph = (length: number) => "a".repeat(length);
const sizes = (text: string) => chunkStructured(text, null).map((chunk) => chunk.content.length);

const tricky = [
  "\n\n  leading blanks\r\n\r\n# A\r\ntext\r\n",
  "# A\n\n```\n# no heading\n\n| no table\n",
  `${"😀".repeat(3000)}\n\n- ${"一😀".repeat(2000)}`,
  `x${"😀".repeat(3000)}`,
  `- item\n  more\n  \`\`\`\n  code\n\n> quote\n| a | b |\n${"\n".repeat(50)}end`,
];

test.each(tricky)("joined again, the chunks are the text (%#)", (text) => {
  for (const format of ["markdown", "conversation_md"] as const) {
    const chunks = chunkStructured(text, format);
    expect(joined(chunks)).toBe(text);
    expect(chunks.every((chunk) => chunk.content.isWellFormed())).toBe(true);
  }
});

test("a text of nothing but white space has no chunks", () => {
  expect(chunkStructured(" \n\t\u3000", null)).toEqual([]);
});

test("a chunk stands under its headings", () => {
  const text = "# A\n\none\n\n### B\n\ntwo\n\n## C\n## D\n\nthree\n\n####### no heading\n#none";
  expect(chunkStructured(text, "markdown").map((chunk) => [chunk.unit, chunk.path])).toEqual([
    ["heading", ["A"]],
    ["heading", ["A", "B"]],
    ["heading", ["A", "D"]],
  ]);
});

test("blocks stay whole up to the hard limit, except for long prose of several lines", () => {
  expect(sizes("a".repeat(3000))).toEqual([3000]);
  expect(sizes("a".repeat(6000))).toEqual([1200, 1200, 1200, 1200, 1200]);
  expect(sizes(`${"a".repeat(499)}\n`.repeat(4))).toEqual([1000, 1000]);
  expect(sizes(`# T\n${"| a |\n".repeat(700)}`)).toEqual([4204]);
  expect(sizes(`${"a".repeat(800)}。${"b".repeat(6000)}`)[0]).toBe(801);
});

test("a span takes blocks in until it is full, but never closes while it is small", () => {
  const text = [paragraph(700), paragraph(400), paragraph(200), paragraph(1300), "end"].join(
    "\n\n",
  );
  expect(sizes(text)).toEqual([1104, 1504, 3]);
});

test("a conversation is cut by turns", () => {
  const text = [
    "会话「x」",
    "我: hi",
    "Note: not a speaker",
    "Claude Code: yes\n\nmore",
    "说话人12： 好",
    "Alice: a",
    "Alice: b",
  ].join("\n\n");
  expect(chunkStructured(text, "conversation_md").map((c) => [c.unit, c.content.trim()])).toEqual([
    ["header", "会话「x」"],
    ["turn", "我: hi\n\nNote: not a speaker"],
    ["turn", "Claude Code: yes\n\nmore"],
    ["turn", "说话人12： 好"],
    ["turn", "Alice: a"],
    ["turn", "Alice: b"],
  ]);
});

test("only a turn beyond the hard limit is cut, and its later pieces say so", () => {
  const chunks = chunkStructured(
    `我: ${"a".repeat(4000)}\n\nClaude: ${"b".repeat(5000)}`,
    "conversation_md",
  );
  expect(chunks.map((chunk) => chunk.continuation ?? false)).toEqual([
    false,
    false,
    true,
    true,
    true,
    true,
  ]);
  expect(chunks.every((chunk) => chunk.unit === "turn")).toBe(true);
});
