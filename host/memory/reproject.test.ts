import { expect, test } from "vitest";
import {
  deriveRelationId,
  tokenizeQuery,
  type Assertion,
  type ContributionRecord,
  type EvidenceRecord,
  type MemoryRef,
  type SqliteStoreImpl,
} from "#store";
import { sampleContribution, sampleEvidence } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { reprojectMany, withMemoryTx } from "./index.ts";

const NODE: MemoryRef = { memoryKind: "node", memoryId: "node_1" };
const EVENT: MemoryRef = { memoryKind: "event", memoryId: "event_1" };
const EDGE: MemoryRef = { memoryKind: "edge", memoryId: "edge_1" };

/** Adds a contribution with one piece of evidence, as every writer does. */
function contribute(
  store: SqliteStoreImpl,
  memory: MemoryRef,
  says: Partial<Assertion>,
  evidence: Partial<EvidenceRecord> = {},
  fields: Partial<ContributionRecord> = {},
) {
  const backing = sampleEvidence({ ...memory, ...evidence });
  const assertion = { evidenceIds: [backing.evidenceId], ...says };
  const { contribId } = backing;
  store.contributions.insert(sampleContribution({ ...memory, contribId, assertion, ...fields }));
  store.evidence.insertMany([backing]);
  return backing;
}

const reproject = (store: SqliteStoreImpl, ...memories: MemoryRef[]) =>
  withMemoryTx(store, "test", (changes) => reprojectMany(store, memories, "why", changes));

test("a contribution becomes a node, with its version and what changed", () => {
  const store = openTestStore();
  const { evidenceId, contribId } = contribute(
    store,
    NODE,
    { name: "SQLite", assetClass: "entity", kind: "concept", aliases: ["数据库"] },
    {},
    { sourceId: "source_1", status: "provisional" },
  );
  const { revision, changed } = reproject(store, NODE, NODE);
  const node = store.graph.getNode("node_1")!;
  expect(node).toMatchObject({
    lifecycleStatus: "active",
    candidateReason: null,
    provisional: true,
    revision,
    callPolicy: "normal",
    callState: "standard",
    visibility: "synced",
    scope: { level: "task" },
  });
  expect(changed).toMatchObject({
    nodeIds: ["node_1"],
    evidenceIds: [evidenceId],
    sourceIds: ["source_1"],
  });
  expect(store.versions.list("node", "node_1")).toMatchObject([
    {
      versionId: node.currentVersionId,
      revision,
      projection: node,
      derivedFromContribs: [contribId],
      reason: "why",
    },
  ]);
  const found = store.search.nodes(tokenizeQuery("数据库"), { limit: 5 });
  expect(found.items).toMatchObject([{ id: "node_1" }]);
});

test("what the user decided about a memory survives what a later extraction says", () => {
  const store = openTestStore();
  contribute(store, NODE, { name: "A", description: "one" }, { matchStatus: "unmatched" });
  reproject(store, NODE);
  expect(store.graph.getNode("node_1")).toMatchObject({
    lifecycleStatus: "candidate",
    candidateReason: "no_evidence",
  });
  store.graph.patchNode("node_1", { visibility: "hidden", callPolicy: "restricted" });
  contribute(store, NODE, { name: "A", description: "two" }, {}, { createdAt: "2026-03-02" });
  reproject(store, NODE);
  expect(store.graph.getNode("node_1")).toMatchObject({
    lifecycleStatus: "active",
    description: "one\ntwo",
    visibility: "hidden",
    callPolicy: "restricted",
  });
});

test("an event keeps its capture time and what it supersedes", () => {
  const store = openTestStore();
  contribute(store, EVENT, { title: "Moved", supersedesId: "event_0" }, {}, { sourceId: "s" });
  reproject(store, EVENT);
  const first = store.memory.get("event_1")!;
  expect(first.sourceRefs).toEqual([{ refKind: "source", sourceId: "s", chunkId: null }]);
  contribute(
    store,
    EVENT,
    { title: "Moved house", supersedesId: "event_2", fields: ["title"] },
    { kind: "ui_action" },
    { origin: "user" },
  );
  reproject(store, EVENT);
  expect(store.memory.get("event_1")).toMatchObject({
    title: "Moved house",
    supersedesId: "event_0",
    capturedAt: first.capturedAt,
  });
});

test.each([NODE, EVENT, EDGE])("a $memoryKind that is gone does not come back empty", (memory) => {
  const store = openTestStore();
  contribute(store, memory, { name: "A", title: "A" }, {}, { status: "retracted" });
  expect(reproject(store, memory).changed).toMatchObject({
    nodeIds: [],
    eventIds: [],
    edgeIds: [],
  });
  expect(store.versions.list(memory.memoryKind, memory.memoryId)).toEqual([]);
});

test("a memory that loses all support stays, as a candidate", () => {
  const store = openTestStore();
  const { contribId } = contribute(store, NODE, { name: "A" });
  reproject(store, NODE);
  store.contributions.setStatus([contribId], "retracted", "2026-03-02");
  reproject(store, NODE);
  expect(store.graph.getNode("node_1")).toMatchObject({
    name: "A",
    lifecycleStatus: "candidate",
    candidateReason: "run_failed",
  });
});

test("a reference stays removed until the user restores it, and its policy never loosens", () => {
  const store = openTestStore();
  const ends = { fromNodeId: "a", toNodeId: "b", relation: "supports" } as const;
  const edge = () => store.graph.getEdge("edge_1");
  for (const nodeId of ["a", "b"]) {
    const node: MemoryRef = { memoryKind: "node", memoryId: nodeId };
    contribute(store, node, { name: nodeId });
    reproject(store, node);
  }
  contribute(store, EDGE, ends);
  reproject(store, EDGE);
  expect(edge()).toMatchObject({
    status: "active",
    version: 1,
    relationId: deriveRelationId("a", "b", "supports", { level: "task" }),
  });

  const setting = `graph-growth:reference:${edge()!.relationId}` as const;
  store.settings.set(setting, { removed: true, revision: 5, callPolicy: "soft_only" });
  reproject(store, EDGE);
  expect(edge()).toMatchObject({ status: "expired", callPolicy: "soft_only", version: 2 });

  const decide = (removed: boolean, revision: number) =>
    contribute(
      store,
      EDGE,
      { ...ends, attributes: { referenceDecision: { removed, revision, callPolicy: "normal" } } },
      { kind: "ui_action" },
      { origin: "user" },
    );
  decide(false, 4);
  reproject(store, EDGE);
  expect(edge()).toMatchObject({ status: "expired" });
  decide(false, 6);
  reproject(store, EDGE);
  expect(edge()).toMatchObject({ status: "active", callPolicy: "soft_only" });
});
