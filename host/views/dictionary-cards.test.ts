import { beforeEach, expect, test } from "vitest";
import type {
  DictionaryCandidate,
  DictionaryEntryInput,
  NodeRecord,
  SqliteStoreImpl,
} from "#store";
import { sampleNode, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { dictionaryCardsFor } from "#views";

let store: SqliteStoreImpl;
beforeEach(() => {
  store = openTestStore();
});

const at = "2026-03-01T08:00:00.000Z";

function addRecord(originalFilename: string): string {
  const source = sampleSource({ originalFilename });
  store.sources.insert(source);
  return source.sourceId;
}

function addNode(fields: Partial<NodeRecord>): string {
  const node = sampleNode(fields);
  store.graph.writeNode(node, node.name);
  return node.nodeId;
}

function add(term: string, candidates: DictionaryCandidate[], more: Partial<DictionaryEntryInput>) {
  const entryId = store.dictionary.upsert({
    term,
    candidates,
    scopeDomain: "",
    targetNodeId: null,
    entryType: "term",
    exampleSpan: "",
    confirmedFrom: null,
    status: "pending",
    createdAt: at,
    updatedAt: at,
    ...more,
  });
  return store.dictionary.get(entryId)!;
}

const named = (label: string, nodeId: string | null = null, reason = "") => ({
  label,
  nodeId,
  reason,
});

test("one card holds what all records propose for a word, and what the library knows", () => {
  const [a, b] = ["a.md", "b.md"].map(addRecord);
  const li = addNode({ kind: "person", name: "Li Lei" });
  const other = addNode({ kind: "person", name: "Li Wei", aliases: ["Old Li"] });
  addNode({ kind: "org", name: "OldLi" });
  const topic = addNode({ assetClass: "nav", kind: "root", name: "Old friends" });
  const org = addNode({ kind: "org", name: "Li Ltd" });
  const asPerson = { referentKind: "person" } as const;

  const entries = [
    add("Old Li", [named("李", li, "same call"), named("x", org)], {
      ...asPerson,
      confirmedFrom: a,
    }),
    add("old li", [named("李", li), named("The neighbour", topic)], {
      ...asPerson,
      confirmedFrom: b,
      exampleSpan: " Ask old li. ",
    }),
  ];
  const [card, ...more] = dictionaryCardsFor(store, entries);
  expect(more).toEqual([]);
  expect(card).toMatchObject({ entryId: entries[0]!.entryId, exampleSpan: "Ask old li." });
  const [first, second] = [
    { sourceId: a, title: "a" },
    { sourceId: b, title: "b" },
  ];
  expect(card!.candidates).toEqual([
    {
      nodeId: li,
      name: "Li Lei",
      hint: "可能是 · same call",
      kind: "model",
      isPerson: true,
      sources: [first, second],
    },
    { nodeId: null, name: "The neighbour", hint: "可能是", kind: "model", sources: [second] },
    {
      nodeId: other,
      name: "Li Wei",
      hint: "库里已有",
      kind: "library",
      isPerson: true,
      sources: [],
    },
  ]);
});

test("four meanings at most are offered, each once", () => {
  add("QA", [], { status: "confirmed", targetNodeId: "Quality", scopeDomain: "work", version: 2 });
  const labels = ["Questions", " questions", "Quality", "Quiet area", "Quick answer", "Quota"];
  const [card] = dictionaryCardsFor(store, [
    add(
      "QA",
      labels.map((label) => named(label)),
      {},
    ),
  ]);
  expect(card!.candidates.map(({ name }) => name)).toEqual([
    "Questions",
    "Quality",
    "Quiet area",
    "Quick answer",
  ]);
  const [bare] = dictionaryCardsFor(store, [add("QA", [], { scopeDomain: "home" })]);
  expect(bare!.candidates).toMatchObject([
    { nodeId: null, name: "Quality", hint: "库里已有 · work" },
  ]);
});
