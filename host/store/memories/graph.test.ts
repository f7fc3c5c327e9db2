import { expect, test } from "vitest";
import { deriveRelationId } from "../ids.ts";
import type { NodeRecord } from "./graph-records.ts";
import { sampleEdge, sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { tokenizeQuery } from "../search/tokenizer.ts";

test("a node written again keeps its creation time and is found by its new text only", () => {
  const store = openTestStore();
  const node = sampleNode({
    aliases: ["数据库"],
    provisional: true,
    aboutEntityIds: ["node_a"],
    sensitiveCategories: ["health"],
    scope: { level: "domain", domain: "d" },
    domain: "d",
  });
  store.graph.writeNode(node, "alpha");
  expect(store.graph.getNode(node.nodeId)).toEqual(node);
  store.graph.writeNode({ ...node, revision: 2, createdAt: "later" }, "beta");
  expect(store.graph.getNode(node.nodeId)).toEqual({ ...node, revision: 2 });
  const found = (query: string) => store.search.nodes(tokenizeQuery(query), { limit: 5 }).items;
  expect(found("alpha")).toEqual([]);
  expect(found("beta")).toMatchObject([{ kind: "node", id: node.nodeId }]);
});

test("what nobody has settled about a node may be left out", () => {
  const store = openTestStore();
  const { attributionBasis: _basis, aboutEntityIds: _about, ...node } = sampleNode();
  store.graph.writeNode(node, "");
  expect(store.graph.getNode(node.nodeId)).toMatchObject({
    attributionBasis: "unknown",
    aboutEntityIds: [],
  });
});

test("however many people are newer, a graph of memories has its memories, and every topic", () => {
  const store = openTestStore();
  const { graph } = store;
  const write = (nodeId: string, fields: Partial<NodeRecord>) =>
    graph.writeNode(sampleNode({ nodeId, ...fields }), "");
  store.transaction(() => {
    write("topic", { assetClass: "nav", kind: "mid", updatedAt: "2020" });
    write("oldest", { assetClass: "knowledge", kind: "claim", updatedAt: "2021" });
    for (let n = 0; n < 20_000; n++) {
      write(`claim${n}`, { assetClass: "knowledge", kind: "claim", updatedAt: "2022" });
    }
    for (let n = 0; n < 20_001; n++) write(`person${n}`, { kind: "person", updatedAt: "2023" });
  });
  const ids = graph.readGraph(["knowledge", "nav"]).nodes.map(({ nodeId }) => nodeId);
  expect(ids).toHaveLength(20_001);
  expect(ids.at(-1)).toBe("topic");
});

test("nodes are listed by class, state and place; hidden ones only on request", () => {
  const store = openTestStore();
  const nodes = {
    person: { kind: "person", domain: "d", updatedAt: "2026-01-03" },
    method: { assetClass: "knowledge", kind: "method", updatedAt: "2026-01-02" },
    claim: {
      assetClass: "knowledge",
      kind: "claim",
      anchorId: "method",
      lifecycleStatus: "candidate",
      callState: "pinned_hot",
      updatedAt: "2026-01-01",
    },
    secret: { visibility: "hidden", updatedAt: "2026-01-04" },
  } as const;
  for (const [nodeId, fields] of Object.entries(nodes)) {
    store.graph.writeNode(sampleNode({ nodeId, ...fields }), "");
  }
  const listed = (query?: Parameters<typeof store.graph.listNodes>[0]) =>
    store.graph.listNodes(query).map((node) => node.nodeId);

  expect(listed()).toEqual(["person", "method", "claim"]);
  expect(listed({ includeHidden: true, limit: 0 })).toEqual(["secret"]);
  expect(listed({ assetClass: "knowledge" })).toEqual(["method", "claim"]);
  expect(listed({ assetClass: ["knowledge", "entity"], lifecycleStatus: "active" })).toEqual([
    "person",
    "method",
  ]);
  expect(listed({ assetClass: [] })).toEqual([]);
  expect(listed({ callState: [] })).toHaveLength(3);
  expect(listed({ callState: ["pinned_hot"], anchorId: "method" })).toEqual(["claim"]);
  expect(listed({ domain: "d" })).toEqual(["person"]);
});

test("a patch takes only what no projection decides", () => {
  const store = openTestStore();
  const node = sampleNode({ nodeId: "n", anchorId: "a" });
  store.graph.writeNode(node, "");
  store.graph.patchNode("n", { name: "Other", revision: 9 });
  expect(store.graph.getNode("n")).toEqual(node);
  store.graph.patchNode("n", { name: "Other", anchorId: null, callPolicy: "soft_only" });
  const patched = store.graph.getNode("n")!;
  expect(patched).toMatchObject({ name: node.name, anchorId: null, callPolicy: "soft_only" });
  expect(patched.updatedAt > node.updatedAt).toBe(true);
  expect(() => store.graph.patchNode("n", { callPolicy: null as never })).toThrow("NOT NULL");
});

test("each touch counts; the first one stays the first", () => {
  const store = openTestStore();
  store.graph.writeNode(sampleNode({ nodeId: "n" }), "");
  store.graph.touch(["n", "missing"], "2026-05-01");
  store.graph.touch(["n"], "2026-06-01");
  expect(store.graph.getNode("n")).toMatchObject({
    contactCount: 2,
    firstContact: "2026-05-01",
    lastContact: "2026-06-01",
    updatedAt: "2026-06-01",
  });
});

test("a deleted node takes its edges, its name and its words along", () => {
  const store = openTestStore();
  store.graph.writeNode(sampleNode({ nodeId: "n", name: "Kiln" }), "kiln");
  const [out, into, other] = [
    sampleEdge({ fromNodeId: "n" }),
    sampleEdge({ toNodeId: "n", status: "superseded" }),
    sampleEdge(),
  ];
  for (const edge of [out, into, other]) store.graph.writeEdge(edge);
  store.graph.deleteNode("n");
  const left = [out, into, other].map((edge) => store.graph.getEdge(edge.edgeId));
  expect(left).toEqual([null, null, other]);
  expect(store.search.nodes(["kiln"], { limit: 1 }).items).toEqual([]);
  expect(store.search.exactNodes("kiln")).toEqual([]);
});

test("a relation is found by its ends, its kind and its scope, in its newest version", () => {
  const store = openTestStore();
  const relationId = deriveRelationId("a", "b", "causes", { level: "task" });
  const versions = [2, 1].map((version) =>
    sampleEdge({ relationId, version, fromNodeId: "a", toNodeId: "b", weight: 0.5 }),
  );
  for (const edge of versions) store.graph.writeEdge(edge);
  expect(store.graph.findRelation("a", "b", "causes", "")).toEqual(versions[0]);
  expect(store.graph.findRelation("a", "b", "causes", '{"level":"global"}')).toBeNull();
  expect(store.graph.listEdgeVersions(relationId).map((edge) => edge.version)).toEqual([1, 2]);
});

test("the edges of a node go both ways and have the status asked for", () => {
  const store = openTestStore();
  const alias = sampleEdge({ fromNodeId: "n", toNodeId: "m", relation: "alias_of" });
  const into = sampleEdge({ toNodeId: "n", createdAt: "2027-01-01" });
  for (const edge of [alias, into]) store.graph.writeEdge(edge);
  expect(store.graph.listEdges("n")).toEqual([into, alias]);
  expect(store.graph.aliasTargets("n")).toEqual(["m"]);
  store.graph.retireEdge(alias.edgeId, "expired");
  expect(store.graph.listEdges("n")).toEqual([into]);
  expect(store.graph.listEdges("n", { status: "expired" })).toHaveLength(1);
  expect(store.graph.aliasTargets("n")).toEqual([]);
});

test("known names come in the same order whenever they were written, hidden ones too", () => {
  const store = openTestStore();
  const names = ["数据", "anna", "Anna", "Zoe"];
  for (const name of names) {
    store.graph.writeNode(sampleNode({ nodeId: `2${name}`, name, visibility: "hidden" }), "");
  }
  store.graph.writeNode(sampleNode({ nodeId: "1", name: "anna", aliases: ["A"] }), "");
  store.graph.writeNode(sampleNode({ lifecycleStatus: "superseded" }), "");
  const known = store.graph.listEntityNames(100);
  expect(known.map((each) => each.nodeId)).toEqual(["2Anna", "2Zoe", "1", "2anna", "2数据"]);
  expect(store.graph.listFirstOfEachName(9, "Zoe")).toEqual(
    [known[2]!, known[4]!].map(({ name, aliases }) => ({ name, aliases })),
  );
  expect(store.graph.listEntityNames(2, known[1])).toEqual(known.slice(2, 4));
  expect(known[2]).toEqual({ nodeId: "1", name: "anna", aliases: ["A"], kind: "concept" });
});
