import { expect, test } from "vitest";
import type { SessionEvent } from "#harness";
import type { ContextEntry } from "../context/derive-entries.ts";
import { estimateContextTokens } from "./estimate.ts";

/** Three messages of a hundred tokens each. */
const entries = [1, 3, 7].map((seq): ContextEntry => ({
  seq,
  kind: "user",
  message: { role: "user", content: "x".repeat(400), timestamp: 0 },
}));
const usage = (seq: number, inputTokens: number) => ({
  type: "usage",
  seq,
  inputTokens,
  outputTokens: 0,
});
const compacted = (seq: number, fields: object) => ({
  type: "compaction/completed",
  seq,
  ...fields,
});

test.for<[string, object[], number]>([
  ["the vendor's count and what followed", [usage(4, 5000)], 5100],
  ["an endpoint that reports nothing", [usage(2, 0), usage(4, 0)], 300],
  ["the last count that says something", [usage(2, 5000), usage(4, 0)], 5200],
  ["a count from before a summary", [usage(4, 5000), compacted(5, { summary: "Tea" })], 300],
  ["a count from before a failed summary", [usage(4, 5000), compacted(5, { note: "No" })], 5100],
])("the size of a context, given %s", ([, events, tokens]) => {
  expect(estimateContextTokens(events as SessionEvent[], entries)).toBe(tokens);
});
