import { expect, test, vi } from "vitest";
import {
  KESTRILON_MEMORY_POLICY,
  kestrilonKnowledgePolicy,
  kestrilonMemoryPolicy,
  MEMORY_TOOL_NAMES,
} from "./index.ts";

const lines = (text: string) => text.split("\n");

test("a session is told only what it can do", () => {
  const deaf = kestrilonKnowledgePolicy({ canRecall: false });
  expect(deaf).toContain("没有检索记忆的工具");
  expect(deaf).not.toContain("recall");
  expect(deaf).not.toContain("source_lookup");

  const offline = kestrilonKnowledgePolicy({
    canRecall: true,
    canSearchWeb: false,
    canReadWeb: false,
    canFetchWithShell: false,
  });
  for (const text of ["user_view", "not_user_stance", "没有联网搜索工具", "没有获准联网"]) {
    expect(offline).toContain(text);
  }
  expect(lines(offline)).toHaveLength(lines(deaf).length + 2);
});

const instructions = () => kestrilonKnowledgePolicy({ canRecall: true }) + kestrilonMemoryPolicy();

test("the instructions are the same to the byte on another day", () => {
  vi.useFakeTimers({ now: 0 });
  const before = instructions();
  vi.setSystemTime("2031-05-06");
  expect(instructions()).toBe(before);
  vi.useRealTimers();
});

test("only sessions on the MCP server are told its name and tools", () => {
  const listed = lines(KESTRILON_MEMORY_POLICY)[1]!;
  const position = (name: string) => listed.indexOf(name);
  expect(listed).toContain("kestrilon");
  expect(MEMORY_TOOL_NAMES.filter((name) => position(name) < 0)).toEqual([]);
  expect(position("report_memory_signal")).toBeLessThan(position("manage_memory"));
  expect(kestrilonMemoryPolicy()).not.toContain("kestrilon");
  expect(kestrilonMemoryPolicy()).toContain("misclassification");
  expect(kestrilonMemoryPolicy({ canUpdate: false })).not.toContain("misclassification");
});
