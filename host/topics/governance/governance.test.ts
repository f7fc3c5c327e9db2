import { expect, test } from "vitest";
import { remember } from "#test/samples/memory";
import { topicGarden } from "#test/samples/topics";
import { governReferenceEdge, governTopic, type TopicOperation } from "#topics";

const split = (...lists: string[][]) =>
  ({ operation: "split", groups: lists.map((memberIds) => ({ name: "A", memberIds })) }) as const;

test("what cannot be done with a topic is refused and writes nothing", async () => {
  const garden = topicGarden();
  const { store } = garden;
  for (const subject of ["kiln", "sea", "rain"] as const) garden.notes(subject, 11);
  const eventId = garden.event("kiln").memoryId;
  await garden.grow();
  const { nodeId, memberIds } = garden.topics()["Topic kiln"]!;
  const [first, ...rest] = memberIds as [string, ...string[]];
  const cases: [Partial<TopicOperation>, string][] = [
    [{ nodeId: first }, "主题不存在"],
    [{ actor: "model" }, "已核验"],
    [{ operation: "rename", name: " " }, "最多80字"],
    [{ operation: "rename", name: "a".repeat(81) }, "最多80字"],
    [{ operation: "merge", targetId: nodeId }, "同层级"],
    [{ operation: "merge", targetId: garden.topics()["Topic Topic"]!.nodeId }, "同层级"],
    [split([...memberIds, eventId]), "完整且不重复"],
    [split([first], rest), "完整且不重复"],
    [split([first], [first, ...rest]), "完整且不重复"],
  ];
  const revision = store.changes.currentRevision();
  for (const [input, message] of cases) {
    expect(() => governTopic(store, { nodeId, operation: "dissolve", ...input })).toThrow(message);
  }
  expect(store.changes.currentRevision()).toBe(revision);
  governTopic(store, { nodeId, operation: "dissolve" });
  expect(() => governTopic(store, { nodeId, operation: "dissolve" })).toThrow("主题已解散");
});

test("a reference is removed, restored and flipped, and a new reading changes none of it", () => {
  const { store, notes } = topicGarden();
  const [fromNodeId, toNodeId] = notes("kiln", 2).map(({ memoryId }) => memoryId) as [
    string,
    string,
  ];
  const state = (relation: "supports" | "related_to") => {
    const edge = { fromNodeId, toNodeId, relation, scope: { level: "task" } } as const;
    return remember(store, edge, { memoryKind: "edge", memoryId: store.graph.edgeIdFor(edge) })
      .memoryId;
  };
  const govern = (edgeId: string, operation: "remove" | "flip" | "restore", reason?: string) =>
    governReferenceEdge(store, { edgeId, operation, reason }).result.edgeId;
  const active = () => store.graph.listEdges(fromNodeId).map(({ relation }) => relation);

  const edgeId = state("supports");
  expect(() => govern(edgeId, "restore")).toThrow("reference_not_removed");
  govern(edgeId, "remove");
  state("supports");
  expect(active()).toEqual([]);
  expect(() => govern(edgeId, "flip")).toThrow("reference_inactive");
  govern(edgeId, "restore");
  expect(active()).toEqual(["supports"]);

  const opposite = govern(edgeId, "flip", `The key is sk-${"a1B2".repeat(8)}`);
  expect(active()).toEqual(["contradicts"]);
  expect(govern(opposite, "flip")).toBe(edgeId);
  expect(store.graph.listEdges(fromNodeId)).toMatchObject([{ edgeId, callPolicy: "soft_only" }]);
  expect(() => govern(state("related_to"), "remove")).toThrow("reference_unsupported");
  expect(() => govern("gone", "remove")).toThrow("reference_not_found");
});
