import { expect, test } from "vitest";
import { diffLines, diffStats, unifiedToLines, type DiffLine } from "./line-diff.ts";

const told = (lines: DiffLine[]) => lines.map(({ kind, text }) => `${kind} ${text}`);

test.each([
  ["", "", []],
  ["", "a\n\n", ["add a", "add "]],
  ["a\r\nb", "a\nb\n", ["same a", "same b"]],
  ["a\nb\nc", "a\nx\nc", ["same a", "del b", "add x", "same c"]],
  ["a\nb", "x\ny\na", ["add x", "add y", "same a", "del b"]],
])("%j becomes %j", (before, after, lines) =>
  expect(told(diffLines(before, after))).toEqual(lines),
);

test("texts too long to align count as replaced whole", () => {
  const line = "tea\n";
  expect(diffStats(diffLines(line.repeat(1414), line.repeat(1414)))).toEqual({
    added: 0,
    removed: 0,
  });
  expect(diffStats(diffLines(line.repeat(1415), line.repeat(1414)))).toEqual({
    added: 1414,
    removed: 1415,
  });
});

test("a unified diff loses its headers, but no line that looks like one", () => {
  const diff =
    "--- a/x\n+++ b/x\n@@ -1,2 +1,2 @@\n a\n--- note\n+c\n\\ No newline at end of file\n";
  expect(told(unifiedToLines(diff))).toEqual([
    "hunk @@ -1,2 +1,2 @@",
    "same a",
    "del -- note",
    "add c",
  ]);
});
