import { expect, test } from "vitest";
import type { SqliteStoreImpl } from "#store";
import { sampleNode } from "#test/samples/records";
import { stagedRun } from "#test/samples/run";
import { openTestStore } from "#test/samples/store";
import { publishRun } from "./index.ts";

const TEXT = "小北那边我去说。";

/** Publishes a record whose model asks about these words; returns the record's id. */
function propose(store: SqliteStoreImpl, dictionary: object[], assets: object[] = []): string {
  const drafts = dictionary.map((draft) => ({ term: "小北", entryType: "term", ...draft }));
  const run = stagedRun(store, [{ text: TEXT, dictionary: drafts, assets }]);
  publishRun(store, run.runId);
  return run.sourceId;
}

function knownPerson(store: SqliteStoreImpl, name: string): string {
  const node = sampleNode({ kind: "person", name });
  store.graph.writeNode(node, name);
  return node.nodeId;
}

test("one word, proposed with and without domain and target in any order, is asked in every record", () => {
  const variants = [
    {},
    { scopeDomain: "工作" },
    { targetRef: "林北" },
    { scopeDomain: "工作", targetRef: "林北" },
  ];
  for (const first of variants) {
    for (const second of variants) {
      const store = openTestStore();
      const targetRef = knownPerson(store, "林北");
      const drafts = [first, second, first, ...variants].map((draft) =>
        "targetRef" in draft ? { ...draft, targetRef } : draft,
      );
      const records = [...drafts.map((draft) => propose(store, [draft])), propose(store, drafts)];
      const asked = records.map((sourceId) => store.dictionary.countPendingBySource(sourceId));
      expect(asked).toEqual(records.map(() => 1));
    }
  }
});

test("the user is offered three meanings at most, the target first, each with its records", () => {
  const store = openTestStore();
  const target = knownPerson(store, "林北");
  const other = knownPerson(store, "周北");
  const draft = {
    referentKind: "person",
    targetRef: target,
    candidates: [
      { label: "周北", targetRef: other, reason: " 同事 " },
      { label: "林北", targetRef: target, reason: "常一起去" },
      { label: "某人" },
      { label: "另一个人" },
    ],
  };
  const sourceIds = [propose(store, [draft]), propose(store, [draft])];
  expect(store.dictionary.pendingRows()).toMatchObject([
    {
      targetNodeId: target,
      candidates: [
        { label: "林北", nodeId: target, reason: "常一起去", sourceIds },
        { label: "周北", nodeId: other, reason: "同事", sourceIds },
        { label: "某人", nodeId: null, sourceIds },
      ],
    },
  ]);
});

test("what a reference can't mean is not offered", () => {
  const store = openTestStore();
  const org = sampleNode({ kind: "org", name: "北方公司" });
  store.graph.writeNode(org, org.name);
  const claim = { id: "a1", assetClass: "knowledge", kind: "claim", name: "去说", evidence: [] };
  const candidates = [
    { label: "北方公司", targetRef: org.nodeId },
    { label: "去说", targetRef: "a1" },
    { label: "北边的同事", targetRef: "a1" },
  ];
  propose(store, [{ referentKind: "person", candidates }], [claim]);
  expect(store.dictionary.pendingRows()).toMatchObject([
    { candidates: [{ label: "北边的同事", nodeId: null }] },
  ]);
});

test.each([
  ["the name of a person in the same window", "person", 0],
  ["such a name, but meant for a company", "org", 1],
  ["a name, and nobody knows what for", "unknown", 0],
])("a word that is %s", (_, referentKind, asked) => {
  const store = openTestStore();
  const person = { id: "a1", assetClass: "entity", kind: "person", name: "小北", evidence: [] };
  propose(store, [{ referentKind }], [person]);
  expect(store.dictionary.pendingRows()).toHaveLength(asked);
});

test("a word that the user has answered is not asked again", () => {
  const store = openTestStore();
  propose(store, [{}]);
  const [entry] = store.dictionary.pendingRows();
  store.dictionary.reject(entry!.entryId);
  propose(store, [{}]);
  expect(store.dictionary.pendingRows()).toEqual([]);
});
