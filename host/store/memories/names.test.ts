/*
 * Checks name lookup through whole nodes and edges written to a fresh store: exact phrases,
 * entities by kind, alias targets and near matches. Writing a node replaces its name rows, so the
 * tests rename nodes by writing them again under the same id. The last test builds a repeatable
 * set of names and holds the key-based search against a direct comparison of their character
 * pairs.
 */
import { expect, test } from "vitest";
import type { NodeRecord } from "./graph-records.ts";
import { nameShingles } from "./names.ts";
import { sampleEdge, sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

test("a phrase finds the nodes that are called exactly so, however it is written", () => {
  const store = openTestStore();
  const nodes = {
    plain: { name: "SQLite" },
    spaced: { name: "S Q L ite" },
    quoted: { name: "`SQLite`" },
    alias: { name: "Database", aliases: ["ＳＱＬｉｔｅ", "sqlite"] },
    claim: { assetClass: "knowledge", kind: "claim", name: "sqlite" },
    hidden: { name: "SQLite", visibility: "hidden" },
    longer: { name: "SQLite 3" },
  } satisfies Record<string, Partial<NodeRecord>>;
  for (const [nodeId, fields] of Object.entries(nodes)) {
    store.graph.writeNode(sampleNode({ nodeId, ...fields }), "");
  }
  expect(store.search.exactNodes("sqlite")).toEqual([
    "alias",
    "claim",
    "plain",
    "quoted",
    "spaced",
  ]);
  expect(store.search.exactNodes("")).toEqual([]);
});

test("names follow their node, and a rollback undoes them", () => {
  const store = openTestStore();
  store.graph.writeNode(sampleNode({ nodeId: "n", name: "Old" }), "");
  expect(() =>
    store.transaction(() => {
      store.graph.writeNode(sampleNode({ nodeId: "n", name: "New" }), "");
      expect(store.search.exactNodes("new")).toEqual(["n"]);
      throw new Error("undone");
    }),
  ).toThrow("undone");
  expect([store.search.exactNodes("new"), store.search.exactNodes("old")]).toEqual([[], ["n"]]);
});

test("entities are found by kind and any of their names, unless they are superseded", () => {
  const store = openTestStore();
  const write = (nodeId: string, fields: object) =>
    store.graph.writeNode(sampleNode({ nodeId, kind: "person", ...fields }), "");
  write("b", { name: "Li Ming", aliases: ["小李"] });
  write("a", { name: "小李" });
  write("gone", { name: "小李", lifecycleStatus: "superseded" });
  write("org", { name: "小李", kind: "org" });
  // Order follows the node's own name, not the name that matched: "b" is found by its alias but
  // sorts first as "Li Ming".
  const found = store.graph.names.called(["小李", "wang"], "person");
  expect(found.map((each) => each.nodeId)).toEqual(["b", "a"]);
  expect(store.graph.names.called(["小李"], "person", 1)).toEqual([found[0]]);
  expect(store.graph.names.called(["小李"], null, 3).at(-1)?.nodeId).toBe("org");
});

test("an entity leads to what it is another name of, also once it is renamed, until the edge ends", () => {
  const { graph } = openTestStore();
  const write = (nodeId: string, name: string) =>
    graph.writeNode(sampleNode({ nodeId, kind: "person", name }), "");
  write("a", "小李");
  write("b", "小李");
  const edge = sampleEdge({ fromNodeId: "b", toNodeId: "target", relation: "alias_of" });
  graph.writeEdge(edge);
  expect(graph.names.aliasTarget(["小李"], "person")).toBe("target");
  expect(graph.names.aliasTarget(["小李"], "org")).toBeNull();
  // Rewriting the node deletes its name rows, and the new ones get their alias mark from the edge
  // that already exists, so the new name leads to the target too.
  write("b", "老李");
  expect(graph.names.aliasTarget(["小李"], "person")).toBeNull();
  expect(graph.names.aliasTarget(["小李", "老李"], "person")).toBe("target");
  // The alias mark on the name may remain, but the lookup also demands an active edge.
  graph.retireEdge(edge.edgeId, "expired");
  expect(graph.names.aliasTarget(["老李"], "person")).toBeNull();
});

// The reference compares every name with every other one.
test("no name that shares nine tenths of its pairs is missed, and few others are named", () => {
  const store = openTestStore();
  const names = manySimilarNames();
  store.transaction(() => {
    for (const name of names) store.graph.writeNode(sampleNode({ nodeId: name, name }), "");
  });
  let similar = 0;
  let named = 0;
  // Each name is both stored and asked for, so a similar pair is tried from both sides. That
  // matters because a stored name has one group count, while a search tries a range of them.
  for (const name of names) {
    const found = new Set(
      store.graph.names.maybeSimilar([name], "concept", 10_000).map((each) => each.name),
    );
    const expected = names.filter((other) => likeness(name, other) >= 0.9);
    expect(expected.filter((other) => !found.has(other))).toEqual([]);
    similar += expected.length;
    named += found.size;
  }
  // Every name is similar to itself, so a sum near the number of names would mean that hardly any
  // real variants were tested.
  expect(similar).toBeGreaterThan(names.length * 1.5);
  expect(named).toBeLessThan(similar * 4);
});

/** Names of all lengths, each with a few variants that differ in one to three characters. */
function manySimilarNames(): string[] {
  const letters = "abcdefghijklmnopqrstuvwxyz数据库设计项目会议纪要";
  let seed = 1;
  const random = (below: number) => {
    // The fixed seed gives the same names on every run, and the product stays below 2^53, so the
    // arithmetic is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const letter = () => letters[random(letters.length)]!;
  const names = new Set<string>();
  // From five characters, dropping the first leaves four, thus three pairs at most: the fewest for
  // which keys are made.
  for (let length = 5; length < 60; length++) {
    const name = Array.from({ length }, letter);
    names.add(name.join(""));
    for (let edits = 1; edits <= 3; edits++) {
      const variant = [...name];
      // Removes no character or one and puts in a letter, so an edit inserts or replaces;
      // shortening is left to the slice below.
      for (let edit = 0; edit < edits; edit++) variant.splice(random(length), random(2), letter());
      names.add(variant.join(""));
    }
    names.add(name.slice(1).join(""));
  }
  return [...names];
}

/**
 * Shared pairs divided by all distinct pairs. With 20 distinct pairs, losing the first character
 * gives 19/20 = 0.95, which passes 0.9; replacing an inner one with a new letter gives 18/22,
 * about 0.82, which doesn't.
 */
function likeness(one: string, other: string): number {
  const [a, b] = [nameShingles(one), nameShingles(other)];
  return a.intersection(b).size / a.union(b).size;
}
