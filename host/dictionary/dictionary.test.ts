import { beforeEach, expect, test } from "vitest";
import type { DictionaryCard } from "#api";
import type { AgentEngine } from "#engine";
import type { DictionaryEntry, SqliteStoreImpl } from "#store";
import { sampleNode, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { consolidateJob, dictionaryReview, mergeCandidates } from "./index.ts";

let store: SqliteStoreImpl;
let [a, b]: string[] = [];

beforeEach(() => {
  store = openTestStore();
  [a, b] = ["a.md", "b.md"].map((originalFilename) => {
    const source = sampleSource({ originalFilename });
    store.sources.insert(source);
    return source.sourceId;
  });
});

let clock = 0;

/** Asks the user about a word that a record holds. */
function propose(
  term: string,
  confirmedFrom: string | undefined,
  more: Partial<DictionaryEntry> = {},
) {
  const at = new Date(Date.UTC(2026, 0, 1) + clock++ * 1000).toISOString();
  return store.dictionary.upsert({
    term,
    scopeDomain: "",
    targetNodeId: null,
    entryType: "term",
    exampleSpan: `…${term}…`,
    confirmedFrom: confirmedFrom ?? null,
    status: "pending",
    createdAt: at,
    updatedAt: at,
    ...more,
  });
}

function addNode(fields: Parameters<typeof sampleNode>[0]): string {
  const node = sampleNode(fields);
  store.graph.writeNode(node, node.name);
  return node.nodeId;
}

/** What the job becomes when the model decides so; `meanwhile` happens while it thinks. */
function consolidate(answer: object, meanwhile = () => {}) {
  const asked: string[] = [];
  const engine = {
    async generateObject({ messages, schema }: Parameters<AgentEngine["generateObject"]>[0]) {
      asked.push(messages[0]!.content);
      meanwhile();
      return { object: schema.parse(answer) };
    },
  } as unknown as AgentEngine;
  const outcome = consolidateJob(store, [a!, b!], { getEngine: () => engine });
  return { outcome, asked };
}

const keep = { action: "keep", referentKind: "unknown" };
const merge = (term: string, into: string) => ({ ...keep, action: "merge", term, into });
const words = () =>
  store.dictionary.pendingRows().map(({ term, aliases }) => [term, ...aliases].join("="));

const cardFor = (entries: DictionaryEntry[]): DictionaryCard => ({
  ...entries[0]!,
  cardKind: "dictionary",
  sources: [],
  sourceId: null,
  candidates: mergeCandidates(entries).map(({ label, nodeId, reason, sourceIds }) => ({
    nodeId,
    name: label,
    hint: reason,
    kind: "model",
    sources: sourceIds.map((sourceId) => ({ sourceId, title: "" })),
  })),
});

/** The cards of a query as word, status and records. */
function review(query: Parameters<typeof dictionaryReview>[1]) {
  const { items, ...totals } = dictionaryReview(store, query, cardFor);
  const cards = items.map(({ term, status, sources, sourceId, candidates }) => [
    [term, status, sources.map(({ title }) => title), ...candidates.map(({ name }) => name)].join(
      " ",
    ),
    sourceId,
  ]);
  return { cards, totals: Object.values(totals).join() };
}

test("two spellings proposed by two records become one question", async () => {
  propose("Long-term Memory", a);
  propose("LTM", b, { aliases: ["L.T.M."] });
  const decisions = [{ ...keep, term: "Long-term Memory" }, merge("LTM", "long-term memory")];
  const { outcome, asked } = consolidate({ decisions });
  expect(await outcome).toMatchObject({ terms: 2, merged: 1, kept: 1, dropped: 0 });
  expect(asked[0]).toContain("- LTM(term;提了 1 次,来自 b.md);候选目标:无;原文:「…LTM…」");
  expect(words()).toEqual(["Long-term Memory=LTM=L.T.M."]);
  // Both records still have it, and lose it together.
  expect(review({}).cards).toEqual([["Long-term Memory pending a,b", a]]);
  store.dictionary.removeSources([a!]);
  expect(review({}).cards).toEqual([["Long-term Memory pending b", b]]);
});

test("a person whom several records name is listed once", async () => {
  for (const alias of ["老陈", "小陈"])
    addNode({ assetClass: "entity", kind: "person", name: "陈默", aliases: [alias] });
  propose("LTM", a);
  const { outcome, asked } = consolidate({});
  await outcome;
  expect(asked[0]!.match(/陈默|老陈|小陈/g)!.toSorted()).toEqual(["小陈", "老陈", "陈默"]);
});

test("nothing is asked about records without words and tags", async () => {
  const { outcome, asked } = consolidate({});
  expect(await outcome).toBeNull();
  expect(asked).toEqual([]);
});

test("merges lead to where the last one ends; those in a circle are ignored", async () => {
  for (const term of ["A", "B", "C", "X", "Y"]) propose(term, a);
  const circle = [merge("X", "Y"), merge("Y", "X")];
  const { outcome } = consolidate({ decisions: [merge("A", "B"), merge("B", "C"), ...circle] });
  expect(await outcome).toMatchObject({ merged: 2, kept: 1 });
  expect(words()).toEqual(["C=A=B", "X", "Y"]);
});

test("a word's entries become one, also when another of them has the wanted domain", async () => {
  propose("Kite", a, { scopeDomain: "one" });
  propose("kite", b, { scopeDomain: "two", exampleSpan: "" });
  const { outcome } = consolidate({ decisions: [{ ...keep, term: "Kite", scopeDomain: "two" }] });
  expect(await outcome).toMatchObject({ terms: 1, kept: 1 });
  const [entry, ...others] = store.dictionary.pendingRows();
  expect(others).toEqual([]);
  expect(entry).toMatchObject({ scopeDomain: "two" });
  expect(review({}).cards[0]?.[0]).toContain("a,b");
});

test("what the user answers while the model thinks stands", async () => {
  const first = propose("Kite", a);
  propose("Drop", b);
  const decisions = [merge("Drop", "Kite"), { ...keep, term: "Kite", aliases: ["K"] }];
  const { outcome } = consolidate({ decisions }, () => store.dictionary.confirm(first, "风筝"));
  expect(await outcome).toMatchObject({ merged: 0, kept: 0 });
  expect(store.dictionary.get(first)).toMatchObject({ status: "confirmed", aliases: [] });
  expect(words()).toEqual(["Drop"]);
});

test("only entities of the right kind are offered as meanings", async () => {
  const wen = addNode({ name: "李雯", kind: "person", aliases: ["Wen"] });
  const tool = addNode({ name: "Wenlib", kind: "concept" });
  addNode({ name: "雯式方法", assetClass: "knowledge", kind: "method" });
  const id = propose("小雯", a, { targetNodeId: tool });
  const candidates = [
    { label: "Wenlib", targetRef: "Wenlib" },
    { label: "雯式方法", targetRef: "雯式方法" },
    { label: "另一位同事", reason: "原文提到" },
  ];
  const decision = { ...keep, term: "小雯", referentKind: "person" };
  await consolidate({ decisions: [{ ...decision, targetRef: "wen", candidates }] }).outcome;
  expect(store.dictionary.get(id)).toMatchObject({
    targetNodeId: wen,
    candidates: [
      { label: "李雯", nodeId: wen },
      { label: "另一位同事", nodeId: null },
    ],
  });

  await consolidate({ decisions: [decision] }).outcome;
  expect(store.dictionary.get(id)).toMatchObject({ targetNodeId: wen });
  await consolidate({ decisions: [{ ...decision, candidates: [] }] }).outcome;
  expect(store.dictionary.get(id)).toMatchObject({ targetNodeId: null, candidates: [] });
});

const tagsOf = (sourceId: string) => store.tags.listForSource(sourceId).map(({ name }) => name);
const tag = (sourceId: string, ...names: string[]) =>
  store.tags.addSourceTags(
    sourceId,
    store.tags.ensure(names).map(({ tagId }) => tagId),
    "ai",
  );

test("tags are renamed and merged one after the other, and never made", async () => {
  tag(a!, "sqlite 库", "细节", "照旧");
  tag(b!, "数据库");
  const tags = [
    { tag: "sqlite 库", action: "rename", into: "SQLite库" },
    { tag: "细节", action: "merge", into: "sqlite库" },
    { tag: "照旧", action: "merge", into: "没有的" },
    { tag: "照旧", action: "rename", into: "照旧" },
    { tag: "SQLite 库", action: "rename", into: "数据库" },
  ];
  expect(await consolidate({ tags }).outcome).toMatchObject({ tagsRenamed: 1, tagsMerged: 2 });
  expect([tagsOf(a!), tagsOf(b!)]).toEqual([["数据库", "照旧"], ["数据库"]]);
});

test("of two spellings of a tag that stand side by side, the one that the model wants remains", async () => {
  tag(a!, "SQLite库");
  tag(b!, "sqlite 库");
  const tags = [{ tag: "SQLite库", action: "rename", into: "sqlite 库" }];
  expect(await consolidate({ tags }).outcome).toMatchObject({ tagsRenamed: 0, tagsMerged: 1 });
  expect([tagsOf(a!), tagsOf(b!)]).toEqual([["sqlite 库"], ["sqlite 库"]]);
});

test("a word that waits in one record and is skipped in another is one card in either list", () => {
  const candidates = [{ label: "只在甲", nodeId: null, reason: "", sourceIds: [a!] }];
  propose("Old", undefined);
  const id = propose("Kite", a, { candidates });
  propose("KITE", b, { scopeDomain: "b" });
  store.dictionary.setSourceState(id, b!, "skipped");
  expect(review({})).toEqual({
    cards: [
      ["Kite pending a 只在甲", a],
      ["Old pending ", null],
    ],
    totals: "2,2,1",
  });
  expect(review({ state: "skipped" }).cards).toEqual([["KITE skipped b", b]]);
  expect(review({ state: "all", limit: 1 }).cards).toEqual([["Kite pending a,b 只在甲", a]]);
  expect(review({ state: "all", sourceId: b })).toEqual({
    cards: [["KITE skipped b", b]],
    totals: "1,0,1",
  });
});
