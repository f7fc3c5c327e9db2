/*
 * Checks `findClusters` with and without topics, and how `chooseShown` shares out a budget. The
 * graphs are written as short strings, which `clustersOf` turns into nodes and edges.
 */
import { expect, test } from "vitest";
import { chooseShown, findClusters, type LaidEdge, type LaidNode } from "./clusters.ts";

/** Ids that begin with T are topics, with E entities. "a-b" is a link, "T>a" a topic's own edge. */
function clustersOf(ids: string, links: string, maxRoots?: number) {
  const nodes = ids.split(" ").map((nodeId): LaidNode => {
    // An id with any other first letter misses the table and becomes "knowledge". A trailing "!"
    // stays part of the id and gives a contact count of 1.
    const assetClass = ({ T: "nav", E: "entity" } as const)[nodeId[0] as "T"] ?? "knowledge";
    return { nodeId, assetClass, contactCount: Number(nodeId.endsWith("!")), cluster: null };
  });
  const edges = links.split(" ").map((link): LaidEdge => {
    const [fromNodeId = "", toNodeId = ""] = link.split(/[->]/);
    const family = link.includes(">") ? "parent" : "semantic";
    return { fromNodeId, toNodeId, relation: "related_to", family };
  });
  return findClusters(nodes, edges, maxRoots);
}

test("topics draw in what hangs below them, and no other link does", () => {
  // T1 and T2 both reach a at depth 1, and T1 wins because roots spread in id order. T3 hangs
  // below T1, so it is no root and b lands at depth 2.
  const { rootIds, places, members } = clustersOf("T2 T1 T3 a b c", "T2>a T1>T3 T1>a T3>b b-c a-c");
  expect(rootIds).toEqual(["T1", "T2"]);
  expect(places.get("a")).toEqual({ clusterId: "T1", depth: 1 });
  expect(places.get("b")).toEqual({ clusterId: "T1", depth: 2 });
  expect(members.get(null)).toEqual(["c"]);
});

test("without topics the best connected entities lead, and every other component gets a root", () => {
  // The limit of 1 plants only E2. E3 and E4 are never reached and tie on degree, so the smaller
  // id becomes the root. The links of z are dropped, one for joining z to itself and one for
  // naming an unlisted node.
  const { rootIds, members } = clustersOf(
    "E1 E2 E3 E4 a b z",
    "E2-E1 E2-a a-b E3-E4 z-z z-gone",
    1,
  );
  expect(rootIds).toEqual(["E2", "E3"]);
  expect(Object.fromEntries(members)).toEqual({ E2: ["a", "E1", "b"], E3: ["E4"], null: ["z"] });
});

test("small groups are shown whole and leave the rest of the budget to the larger ones", () => {
  const orphans = "o0 o1 o2 o3 o4 o5 o6 o7 o8 o9!";
  const clusters = clustersOf(`T1 T2 a b c d ${orphans}`, "T1>a T2>b T2>c T2>d");
  // Two roots leave 8 of 10. T1 could have 2 but needs 1, T2 takes 3 of the remaining 7, and the
  // orphans get the last 4.
  const { shownIds, quotas } = chooseShown(clusters, 10);
  expect(Object.fromEntries(quotas)).toEqual({ T1: 1, T2: 3, null: 4 });
  expect([...shownIds].join(" ")).toBe("T1 T2 a b c d o9! o0 o1 o2");
  expect([...chooseShown(clusters, 1).shownIds]).toEqual(["T1"]);
});
