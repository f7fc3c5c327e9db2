import { expect, test } from "vitest";
import { reproject, withMemoryTx } from "#memory";
import { newId, type MergeCandidate, type SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import {
  applyUserOperation,
  confirmAttribution,
  confirmDictionaryEntry,
  decideMerge,
  recordAttitude,
} from "../index.ts";

const PERSON = { name: "张三", assetClass: "entity", kind: "person" } as const;

function propose(
  store: SqliteStoreImpl,
  aId: string,
  bId: string,
  reason: MergeCandidate["reason"] = "same_name",
): string {
  const candidateId = newId("merge");
  const createdAt = "2026-03-01T08:00:00.000Z";
  const status = "pending";
  const pair = { candidateId, aId, bId, kind: "person", reason, status, createdAt } as const;
  store.merges.propose({ ...pair, decidedAt: null });
  return candidateId;
}

/** Two people whose ids sort in this order. */
function twoPeople(store: SqliteStoreImpl, first: object = {}, second: object = {}) {
  remember(store, { ...PERSON, ...first }, { memoryId: "node_a" });
  remember(store, { ...PERSON, name: "小张", ...second }, { memoryId: "node_b" });
  return propose(store, "node_a", "node_b");
}

test("merged people leave one node that has everything of both", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store, { aliases: ["老三"] });
  remember(store, PERSON, { memoryId: "node_c" });
  const withThird = propose(store, "node_a", "node_c");
  const relation = (fromNodeId: string, toNodeId: string) => {
    const ends = {
      fromNodeId,
      toNodeId,
      relation: "related_to",
      scope: { level: "task" },
    } as const;
    const memoryId = store.graph.edgeIdFor(ends);
    return remember(store, ends, { memoryKind: "edge", memoryId });
  };
  for (const nodeId of ["node_a", "node_b"]) relation(nodeId, "node_c");
  relation("node_a", "node_b");
  const view = { name: "晨跑", assetClass: "cognition", kind: "opinion" } as const;
  const about = remember(store, { ...view, assertedBy: "author", aboutEntityIds: ["node_a"] });
  const { memoryId: nodeId, contribId } = about;
  const holder = { assertedBy: "other_person", assertedEntityId: "node_a" } as const;
  confirmAttribution(store, { nodeId, contribId, ...holder, rememberForSource: false });

  const { result } = decideMerge(store, candidateId, "confirmed", "node_b");
  expect(result).toEqual({ keptId: "node_b" });
  expect(store.graph.getNode("node_a")).toBeNull();
  expect(store.merges.keptFor("node_a")).toBe("node_b");
  expect(store.graph.getNode("node_b")).toMatchObject({
    name: "小张",
    aliases: ["老三", "张三"],
    lifecycleStatus: "active",
  });
  expect(store.evidence.listByMemory("node", "node_b", ["active"])).toHaveLength(3);
  for (const name of ["张三", "小张"]) {
    expect(store.dictionary.confirmedTargets(name)).toEqual(["node_b"]);
  }
  expect(store.dictionary.confirmedTargets("老三")).toEqual([]);

  const edges = store.graph.listEdges("node_b");
  expect(edges).toMatchObject([{ fromNodeId: "node_b", toNodeId: "node_c" }]);
  const ofEdge = store.contributions.listByMemory("edge", edges[0]!.edgeId, ["active"]);
  expect(ofEdge).toHaveLength(2);
  expect(store.graph.getNode(nodeId)).toMatchObject({
    assertedEntityId: "node_b",
    aboutEntityIds: ["node_b"],
  });
  expect(store.merges.get(withThird)).toMatchObject({ aId: "node_b", bId: "node_c" });
  expect(decideMerge(store, candidateId, "confirmed").result).toEqual({ keptId: null });
});

test("the name of a merged person that somebody else bears too means neither of them", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store);
  remember(store, { ...PERSON, name: "小张" });
  decideMerge(store, candidateId, "confirmed", "node_b");
  expect(store.dictionary.confirmedTargets("小张")).toEqual([]);
});

test("what is sensitive stays so when it is merged into something that is not", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store);
  remember(store, PERSON, { memoryId: "node_c" });
  const ends = { fromNodeId: "node_a", toNodeId: "node_c", relation: "related_to" } as const;
  const { memoryId: edgeId } = remember(store, ends, { memoryKind: "edge" });
  store.graph.writeEdge({ ...store.graph.getEdge(edgeId)!, callPolicy: "soft_only" });
  store.graph.patchNode("node_a", { callPolicy: "soft_only" });
  decideMerge(store, candidateId, "confirmed", "node_b");
  expect(store.graph.getNode("node_b")!.callPolicy).toBe("soft_only");
  expect(store.graph.listEdges("node_b")).toMatchObject([{ callPolicy: "soft_only" }]);
});

test("the user's attitude to a merged person is one to the person that stays; the later one holds", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store);
  const judge = (targetId: string, stance: "endorsed" | "opposed") =>
    recordAttitude(store, { targetKind: "node", targetId, stance }).result.nodeId;
  const kept = judge("node_b", "endorsed");
  const before = judge("node_a", "endorsed");
  const moved = judge("node_a", "opposed");
  decideMerge(store, candidateId, "confirmed", "node_b");
  expect(store.graph.getNode(kept)).toMatchObject({
    lifecycleStatus: "superseded",
    supersededBy: moved,
  });
  const relations = store.graph.listEdges(moved).map(({ toNodeId }) => toNodeId);
  expect(new Set(relations)).toEqual(new Set(["node_b", before]));
  expect(judge("node_b", "opposed")).toBe(moved);

  const patch = { callPolicy: "restricted" } as const;
  applyUserOperation(store, { nodeId: "node_b", operation: "restrict", patch, reason: "" });
  const policies = [kept, before, moved].map((id) => store.graph.getNode(id)!.callPolicy);
  expect(policies).toEqual(["restricted", "restricted", "restricted"]);
});

test("only things of one kind are merged", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store, {}, { kind: "org" });
  expect(() => decideMerge(store, candidateId, "confirmed", "node_a")).toThrow("只能合并同一类别");
  expect(store.merges.get(candidateId)!.status).toBe("pending");
});

test("nothing brings a merged node's old relations back", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store);
  const ends = { fromNodeId: "node_a", toNodeId: "node_b", relation: "related_to" } as const;
  const edge = remember(store, ends, { memoryKind: "edge" });
  decideMerge(store, candidateId, "confirmed");
  withMemoryTx(store, "test", (changes) =>
    reproject(store, "edge", edge.memoryId, "test", changes),
  );
  expect(store.graph.getEdge(edge.memoryId)).toBeNull();
});

test("a node told apart from all that it was taken for is no longer in doubt", () => {
  const store = openTestStore();
  const doubtful = { ...PERSON, attributes: { identityAmbiguous: true } };
  for (const id of ["node_b", "node_c", "node_d"]) remember(store, PERSON, { memoryId: id });
  const { memoryId } = remember(store, doubtful, { memoryId: "node_a" });
  const candidates = [
    propose(store, memoryId, "node_b", "model_link"),
    propose(store, memoryId, "node_c", "same_name"),
    propose(store, memoryId, "node_d", "model_link"),
  ];
  const before = store.changes.currentRevision();
  const seen = candidates.map((candidateId) => {
    decideMerge(store, candidateId, "rejected");
    const { lifecycleStatus } = store.graph.getNode(memoryId)!;
    return [lifecycleStatus, store.changes.currentRevision() - before];
  });
  expect(seen).toEqual([
    ["candidate", 0],
    ["candidate", 0],
    ["active", 1],
  ]);
});

test("a confirmed word becomes another name of its node, unless it is one already", () => {
  const store = openTestStore();
  const { memoryId } = remember(store, PERSON);
  const ask = (term: string, aliases: string[] = []) =>
    store.dictionary.upsert({
      term,
      aliases,
      scopeDomain: "",
      targetNodeId: null,
      entryType: "term",
      exampleSpan: "",
      confirmedFrom: null,
      status: "pending",
      createdAt: "2026-03-01T08:00:00.000Z",
      updatedAt: "2026-03-01T08:00:00.000Z",
    });
  const confirm = (entryId: string, target = memoryId) =>
    confirmDictionaryEntry(store, entryId, target).result.aliasWritten;
  const known = ask("张 三");
  expect(confirm(known)).toBe(false);
  expect(store.dictionary.get(known)).toMatchObject({
    status: "confirmed",
    targetNodeId: memoryId,
  });
  expect(confirm(ask("三哥", ["三 哥", "老三"]))).toBe(true);
  expect(store.graph.getNode(memoryId)!.aliases).toEqual(["三哥", "老三"]);
  expect(confirm(ask("ZS"), "张三丰")).toBe(false);
  expect(confirm("dict_gone")).toBe(false);
});

test("what a failed run took back speaks of the kept node when the run is recovered", () => {
  const store = openTestStore();
  const candidateId = twoPeople(store);
  const view = { name: "晨跑", assetClass: "cognition", kind: "opinion" } as const;
  const { contribId } = remember(
    store,
    { ...view, aboutEntityIds: ["node_a"] },
    { contribution: { status: "retracted" } },
  );
  decideMerge(store, candidateId, "confirmed", "node_b");
  expect(store.contributions.get(contribId)!.assertion.aboutEntityIds).toEqual(["node_b"]);
});
