import { expect, test } from "vitest";
import { remember } from "#test/samples/memory";
import { topicGarden } from "#test/samples/topics";
import {
  completeDiscoveryAnswer,
  discardDiscoveryAnswer,
  governReferenceEdge,
  listDiscoveries,
  reconcileDeletedMembers,
  removeDiscovery,
  stageDiscovery,
} from "#topics";

const RUN = { sessionId: "session", runId: "run" };

/** Two notes, a proposal to link them, and an answer that proves it. */
function scene() {
  const { store, notes } = topicGarden();
  const [a, b] = [notes("kiln", 1)[0]!, notes("sea", 1)[0]!];
  const input = {
    fromNodeId: a.memoryId,
    toNodeId: b.memoryId,
    reason: "Salt glaze",
    confidence: 0.7,
    answerQuote: "Sea salt glazes",
    fromEvidenceIds: [a.evidenceId],
    toEvidenceIds: [b.evidenceId],
  };
  const answer = {
    ...RUN,
    messageId: "message",
    answerText: `Sea salt glazes [[ev:${a.evidenceId}]] [[ev:${b.evidenceId}]]`,
    readNodeIds: new Set([a.memoryId, b.memoryId]),
    readEvidenceIds: new Set([a.evidenceId, b.evidenceId]),
  };
  const stage = (changes = {}) => stageDiscovery(store, { ...input, ...changes }, RUN).staged;
  const complete = () => completeDiscoveryAnswer(store, answer);
  const state = (relation: "supports" | "related_to") => {
    const edge = { fromNodeId: b.memoryId, toNodeId: a.memoryId, relation } as const;
    const memoryId = store.graph.edgeIdFor({ ...edge, scope: { level: "task" } });
    return remember(store, edge, { memoryKind: "edge", memoryId }).memoryId;
  };
  return { store, notes, a, b, input, answer, stage, complete, state };
}

test("a proven proposal is a link while its memories are readable; once removed it never returns", () => {
  const { store, a, b, stage, complete } = scene();
  expect(stage()).toBe(true);
  expect(listDiscoveries(store)).toEqual([]);
  const [found] = complete();
  expect(store.graph.getEdge(found!.edgeId!)).toMatchObject({ status: "active", weight: 0.7 });
  store.graph.patchNode(a.memoryId, { visibility: "hidden" });
  expect(listDiscoveries(store)).toEqual([]);
  store.graph.patchNode(a.memoryId, { visibility: "synced" });
  expect(listDiscoveries(store, { status: "active" })).toEqual([found]);

  expect(removeDiscovery(store, { discoveryId: found!.proposalId })?.status).toBe("removed");
  expect(store.graph.getEdge(found!.edgeId!)).toBeNull();
  expect(stage({ fromNodeId: b.memoryId, toNodeId: a.memoryId })).toBe(false);

  reconcileDeletedMembers(store, { nodeIds: [a.memoryId], eventIds: [] });
  expect(store.settings.all()).toEqual({});
  expect(store.contributions.listByMemory("edge", found!.edgeId!)).toEqual([]);
});

test.each<[string, (s: ReturnType<typeof scene>) => unknown]>([
  ["too little confidence", ({ input }) => (input.confidence = 0.69)],
  ["a quote that the answer lacks", ({ input }) => (input.answerQuote = "Other words")],
  ["a credential in the reason", ({ input }) => (input.reason = `sk-${"a1B2".repeat(8)}`)],
  ["evidence of the other node", ({ input }) => (input.toEvidenceIds = input.fromEvidenceIds)],
  ["a citation missing", (s) => (s.answer.answerText = `Sea salt glazes [[ev:${s.a.evidenceId}]]`)],
  ["evidence that was not read", ({ answer, b }) => answer.readEvidenceIds.delete(b.evidenceId)],
  ["a node that was not read", ({ answer, b }) => answer.readNodeIds.delete(b.memoryId)],
  ["an edge between the two", ({ state }) => state("related_to")],
  [
    "a reference that the user removed",
    ({ store, state }) =>
      governReferenceEdge(store, { edgeId: state("supports"), operation: "remove" }),
  ],
])("no link comes of %s", (_, spoil) => {
  const given = scene();
  spoil(given);
  given.stage();
  expect(given.complete()).toEqual([]);
  expect(discardDiscoveryAnswer(given.store, RUN)).toBe(0);
});

test("a run stages twenty pairs at most, each once", () => {
  const { store, notes, stage } = scene();
  const others = notes("rain", 20).map(({ memoryId }) => ({ toNodeId: memoryId }));
  expect(others.map(stage)).not.toContain(false);
  expect([stage(), stage(others[0])]).toEqual([false, true]);
  expect(discardDiscoveryAnswer(store, RUN)).toBe(20);
});
