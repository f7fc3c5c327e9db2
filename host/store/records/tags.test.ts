/*
 * Checks tag links, merging and ranking on a store with two sources. The link tests read names
 * back through `on`, so they show what a source still has after its links are set, replaced or
 * merged.
 */
import { expect, test } from "vitest";
import { sampleNode, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

function libraryWithTags(...names: string[]) {
  const store = openTestStore();
  for (const sourceId of ["one", "two"]) store.sources.insert(sampleSource({ sourceId }));
  // `ensure` answers sorted by name and not in the order asked, so the ids are looked up by name.
  const ids = Object.fromEntries(store.tags.ensure(names).map((tag) => [tag.name, tag.tagId]));
  const on = (sourceId: string) => store.tags.listForSource(sourceId).map((tag) => tag.name);
  return { store, tags: store.tags, ids, on };
}

test("a name is one tag, however often it is given", () => {
  const { tags } = libraryWithTags();
  const [work] = tags.ensure([" work ", "work", "  "]);
  expect(work?.name).toBe("work");
  expect(tags.ensure(["work"])).toEqual([work]);
  expect(tags.list()).toEqual([work]);
});

test("a model's tags are replaced without touching the user's", () => {
  const { tags, ids, on } = libraryWithTags("mine", "guess", "better");
  tags.setForSource("one", [ids.mine!], "user");
  // "mine" is linked by the user already, so its insert conflicts and the origin stays "user"; the
  // next call therefore removes only "guess".
  tags.addSourceTags("one", [ids.guess!, ids.mine!], "ai");
  tags.replaceSourceTags("one", [ids.better!], "ai");
  expect(on("one")).toEqual(["better", "mine"]);
  // Unlike the replacement above, this clears links of both origins, so the user's "mine" goes
  // too.
  tags.setForSource("one", [ids.guess!], "ai");
  expect(on("one")).toEqual(["guess"]);
});

test("a merged tag hands over its links; where both stood, the kept one's origin stays", () => {
  const { tags, ids, on } = libraryWithTags("llm", "LLMs");
  tags.setForSource("one", [ids.llm!], "user");
  tags.addSourceTags("one", [ids.LLMs!], "ai");
  tags.setForSource("two", [ids.LLMs!], "ai");
  tags.mergeInto(ids.LLMs!, ids.llm!);
  // Clearing the model's links of "one" shows that the kept link is still the user's.
  tags.replaceSourceTags("one", [], "ai");
  expect([on("one"), on("two")]).toEqual([["llm"], ["llm"]]);
  // Without the early return for equal ids, the final delete would remove the only tag.
  tags.mergeInto(ids.llm!, ids.llm!);
  expect(tags.list()).toHaveLength(1);
});

test("tags are ranked by how much their nodes were in contact lately", () => {
  const { store, tags, ids } = libraryWithTags("cold", "hot", "unused");
  const touched = (contactCount: number, lastContact: string) => {
    const node = sampleNode({ contactCount, lastContact });
    store.graph.writeNode(node, "");
    return node.nodeId;
  };
  tags.setForNode(touched(9, "2026-01-01T00:00:00.000Z"), [ids.cold!], "ai");
  tags.setForNode(touched(2, "2026-03-01T00:00:00.000Z"), [ids.hot!, ids.cold!], "ai");
  const ranking = (since?: string) =>
    tags.listWithHeat(since).map(({ name, heat, nodeCount }) => [name, heat, nodeCount]);
  // "cold" is on both nodes, so 9 + 2 = 11; "hot" is only on the second.
  expect(ranking()).toEqual([
    ["cold", 11, 2],
    ["hot", 2, 1],
    ["unused", 0, 0],
  ]);
  // `since` is compared as text: "2026-03" sorts before "2027", so heat drops to 0 while the links
  // still count.
  expect(ranking("2027")).toEqual([
    ["cold", 0, 2],
    ["hot", 0, 1],
    ["unused", 0, 0],
  ]);
  tags.setForSource("one", [ids.hot!], "ai");
  expect(tags.listByUsage(1).map((tag) => [tag.name, tag.sourceCount])).toEqual([["hot", 1]]);
});
