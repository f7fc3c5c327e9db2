/*
 * Checks the path from an overview to the visible nodes on one small graph: a root topic, a
 * subtopic, two methods, an unassigned opinion and a node in no cluster. The first test reads the
 * finished scene, the second cuts it by level, and the third covers the reuse of a scene and the
 * merging of an expanded cluster.
 */
import { beforeAll, expect, test } from "vitest";
import type { GraphEdge, GraphOverviewNode, GraphOverviewResponse } from "#api";
import { loadLocale } from "#window/lib";
import { cachedScene } from "./cached-scene.ts";
import { toGraphScene, visibleAtLevel } from "./to-scene.ts";

// The composition label is compared as English text, so the locale must be there before a scene is
// built.
beforeAll(() => loadLocale("en"));

const node = (nodeId: string, depth: number, rest: Partial<GraphOverviewNode> = {}) =>
  ({
    nodeId,
    name: nodeId,
    assetClass: "knowledge",
    kind: "concept",
    degree: 0,
    contactCount: 0,
    depth,
    clusterId: depth === 99 ? null : "tea",
    ...rest,
  }) as GraphOverviewNode;
const edge = (fromNodeId: string, toNodeId: string, family: GraphEdge["family"]) =>
  ({
    edgeId: `${fromNodeId}-${toNodeId}`,
    fromNodeId,
    toNodeId,
    family,
    relation: "related_to",
  }) as GraphEdge;

const composition = { fact: 9, self: 13, other: 0, unassigned: 2, memory: 1 };
const nodes = [
  node("tea", 0, {
    assetClass: "nav",
    cluster: { tier: "root", memberCount: 3, sourceCount: 1, composition },
  }),
  node("brewing", 1, { assetClass: "nav" }),
  node("water", 2, { kind: "method" }),
  node("heat", 3, { kind: "method" }),
  node("rumour", 2, { assetClass: "cognition", kind: "opinion", opinionState: "unassigned" }),
  node("stray", 99),
];
/**
 * Heat has two possible parents, and its parent link runs from child to topic, so depth rather
 * than direction must tell which end is the parent.
 */
const edges = [
  edge("tea", "brewing", "parent"),
  edge("brewing", "water", "parent"),
  edge("water", "heat", "semantic"),
  edge("heat", "brewing", "parent"),
  edge("brewing", "rumour", "parent"),
];

test("topics take their members' colour, links of the hierarchy make parents, and unclear views stand apart", () => {
  const { vmById, links, radius, maxDepth } = toGraphScene({ nodes, edges }, 1);
  expect(vmById.get("tea")).toMatchObject({
    dim: 2,
    ring: true,
    m: 1,
    compositionLabel: "Makeup 13 mine / 2 unclear",
  });
  // Water is nearer to heat, but a semantic link loses to a parent link, so brewing wins. No node
  // has contacts, which gives the flat heat of 0.55.
  expect(vmById.get("heat")).toMatchObject({ parentId: "brewing", leaf: true, lv: 3, m: 0.55 });
  expect(vmById.get("rumour")!.P[0]).toBe(-radius - 65);
  // Five edges give four links, because the one to the unassigned rumour is not drawn.
  expect(links.map(({ kind }) => kind)).toEqual(["hierarchy", "hierarchy", "ent", "hierarchy"]);
  expect(maxDepth).toBe(3);
});

test.each([
  [0, [], "tea", 0],
  [1, ["stray", "heat"], "tea brewing heat stray", 2],
  [2, [], "tea brewing water rumour", 2],
  [3, [], "tea brewing water heat rumour stray", 4],
])("level %i with %j revealed shows: %s", (level, revealed, ids, linkCount) => {
  const shown = visibleAtLevel(toGraphScene({ nodes, edges }, 3), level, new Set(revealed));
  expect([shown.nodes.map(({ id }) => id).join(" "), shown.links.length]).toEqual([ids, linkCount]);
});

test("an answer with the same lists keeps its scene; a cluster joins with the edges whose ends are there", () => {
  const overview = {
    nodes: nodes.slice(0, 2),
    edges: edges.slice(0, 1),
    maxDepth: 3,
  } as GraphOverviewResponse;
  const scene = cachedScene(overview, [], undefined, "en");
  expect(cachedScene({ ...overview, generatedAt: "later" }, [], undefined, "en")).toBe(scene);

  // The cluster brings all five edges but only water as a new node, so the three edges that touch
  // heat or rumour drop out. Its newer record renames tea without moving it.
  const cluster = { nodes: [nodes[2]!, { ...nodes[0]!, name: "Tea" }], edges };
  const expanded = cachedScene(overview, [cluster], undefined, "en");
  expect(expanded.nodes.map(({ name }) => name)).toEqual(["Tea", "brewing", "water"]);
  expect([...expanded.edgeById.keys()]).toEqual(["tea-brewing", "brewing-water"]);
});
