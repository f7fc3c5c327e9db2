import { beforeEach, expect, test } from "vitest";
import type { ToolItem } from "#harness";
import { initLocale } from "#window/lib";
import { citationSources, citationWebLinks } from "../citations/citation-sources.ts";
import { citationSourceLabel, stripFileExtension } from "../citations/source-labels.ts";
import { memoryToolSummary } from "./memory-summary.ts";
import { evidenceOfRun } from "./turn-evidence.ts";

beforeEach(() => initLocale("en"));

const call = (name: string, output: unknown, more = {}) =>
  ({ kind: "tool", id: "t", name, output, status: "done", ...more }) as unknown as ToolItem;

const quote = (evidenceId: string, more = {}) => ({
  evidenceId,
  sourceId: "s1",
  sourceTitle: "Tea",
  quote: "Eighty degrees",
  chunkId: "c",
  matchStatus: "matched",
  kind: "quote",
  ...more,
});
const found = (...evidence: object[]) => ({
  count: 1,
  hits: [{ type: "node", id: "n1", name: "Longjing", evidence }],
});
const text = (value: unknown) => JSON.stringify(value, null, 2);

test.each([
  ["the own agent's text", call("recall", text(found(quote("e1"))))],
  [
    "blocks of text",
    call("mcp__kestrilon__recall", [{ type: "text", text: text(found(quote("e1"))) }]),
  ],
  [
    "a result with blocks",
    call("kestrilon/recall", {
      content: [{ text: text(found(quote("e1"))) }],
      structuredContent: {},
    }),
  ],
  ["data", call("recall", { structuredContent: found(quote("e1")) })],
])("evidence is read from %s", (_, item) => {
  const { sources, nodes, refs } = evidenceOfRun([item]);
  expect([...sources.values()]).toEqual([{ sourceId: "s1", title: "Tea" }]);
  expect(nodes.get("n1")).toMatchObject({ name: "Longjing", assetClass: "knowledge" });
  expect(refs.get("e1")).toMatchObject({
    quote: "Eighty degrees",
    owner: { kind: "node", id: "n1" },
  });
});

test.each([
  ["another server's tool", call("mcp__other__recall", text(found(quote("e1"))))],
  ["a failed call", call("recall", text(found(quote("e1"))), { isError: true })],
  ["a call under way", call("recall", text(found(quote("e1"))), { status: "running" })],
  [
    "a result of another shape",
    call("recall", text({ hits: [null, 3, { type: "node" }], nodes: "x" })),
  ],
  ["a chunk that is gone", call("get_chunk", text({ found: false, sourceId: "s1" }))],
])("%s gives no evidence", (_, item) => {
  const { sources, nodes, refs } = evidenceOfRun([item]);
  expect(sources.size + nodes.size + refs.size).toBe(0);
});

test("wherever a result is cut, the evidence that stands whole before the cut counts", () => {
  const whole = text(
    found(quote("e1", { quote: 'a "}], b' }), quote("e2", { span: [1, 2], last: 1 })),
  );
  const ends = [whole.indexOf("\n        }"), whole.lastIndexOf("\n        }")].map(
    (at) => at + 10,
  );
  for (let cut = 0; cut < whole.length; cut++) {
    const { refs } = evidenceOfRun([call("recall", `${whole.slice(0, cut)}\n[输出过长,共 9 行]`)]);
    expect([cut, refs.size]).toEqual([cut, ends.filter((end) => end <= cut).length]);
  }
});

test("a result that is no JSON at all still names what it held", () => {
  const whole = text({ hits: [{ nodeId: "n1", name: "Longjing", evidence: [quote("e1")] }] });
  const { sources, nodes, refs } = evidenceOfRun([
    call("recall", `Too long: ${whole.slice(0, -20)}`),
  ]);
  expect([[...sources.keys()], [...nodes.keys()], refs.size]).toEqual([["s1"], ["n1"], 0]);
});

const meta = { status: "truncated", coverage: { unfinishedSourcesInScope: 2 } };
test.each([
  [
    "recall",
    { query: "tea", scope: "all", purpose: "background" },
    { count: 0 },
    '"tea" · No hits',
  ],
  [
    "recall",
    { scope: "events", purpose: "odd" },
    { hits: [1], meta },
    "Events only · odd · 1 hit · Truncated · 2 sources not yet processed",
  ],
  ["kestrilon/get_node", { nodeId: "n1" }, { node: { name: "Longjing" } }, "Longjing"],
  ["get_event", { eventId: "e1" }, "broken", "e1"],
  ["mcp__other__recall", { query: "tea" }, {}, undefined],
])("%s of %j is told in the user's words", (name, input, output, detail) => {
  expect(memoryToolSummary(call(name, output, { input }))?.detail).toBe(detail);
});

test("a later copy replaces evidence only when its original was deleted", () => {
  const { refs } = evidenceOfRun([
    call("recall", found(quote("e1"), quote("e2"))),
    call(
      "recall",
      found(quote("e1", { quote: "Other" }), quote("e2", { quote: "[source_deleted]" })),
    ),
  ]);
  expect([...refs.values()].map(({ quote, sourceDeleted }) => [quote, sourceDeleted])).toEqual([
    ["Eighty degrees", false],
    ["[source_deleted]", true],
  ]);
});

test("web pages are cited by their address and by the web tool's own ids", () => {
  const search = (...results: object[]) => call("webSearch", { type: "webSearch", results });
  const sources = citationSources(
    [
      search({ url: "https://tea.example", ref_id: "turn0", snippet: "Total lines: 12" }),
      search(
        { url: "https://tea.example/", title: "Tea", snippet: "Hot", ref_id: "turn1" },
        { url: "https://x.example/a", ref_id: "turn1" },
        { url: "https://me:secret@x.example/" },
        { url: "javascript:alert(1)" },
      ),
      call("WebFetch", { code: 404, url: "https://gone.example/" }),
    ],
    new Map(),
  );
  expect([...sources.values()]).toEqual([
    expect.objectContaining({ title: "Tea", excerpt: "Hot", citationIds: ["turn0", "turn1"] }),
    expect.objectContaining({ title: "x.example", excerpt: undefined }),
  ]);
  // Both pages claim "turn1": it leads nowhere.
  expect([...citationWebLinks(sources)]).toEqual([
    ["https://tea.example/", "web:https://tea.example/"],
    ["ref:turn0", "web:https://tea.example/"],
    ["https://x.example/a", "web:https://x.example/a"],
  ]);
});

test("sources are listed by day and name, without the ending of a file", () => {
  const ref = evidenceOfRun([call("recall", found(quote("e1")))]).refs.get("e1")!;
  const label = (title: string, capturedAt: string, originalFilename: string | null) =>
    citationSourceLabel(
      { kind: "memory", id: "e1", ref },
      { title, capturedAt, originalFilename },
      new Date(2026, 8, 1),
    );
  expect(label("Tea.MD", "2026-07-20T12:00:00", "tea.md")).toBe("7/20 Tea");
  expect(label("Tea", "2025-07-20T12:00:00", null)).toBe("2025/7/20 Tea");
  expect(stripFileExtension("Release 2.0")).toBe("Release 2.0");
  expect(stripFileExtension("notes on tea.example")).toBe("notes on tea.example");
  expect(stripFileExtension(".md")).toBe(".md");
});
