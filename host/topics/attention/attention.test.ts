import { expect, test } from "vitest";
import { decideMerge } from "#managing";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { entityAttention, recordAttention, setEntityFamily } from "#topics";

const PERSON = { assetClass: "entity", kind: "person", name: "Li Lei" } as const;
const at = "2026-05-01T00:00:00.000Z";
const now = "2099-01-01T00:00:00.000Z";
const research = (runId: string) =>
  ({ eventKey: runId, kind: "research", sessionId: "session", runId, occurredAt: at }) as const;

test("every mention counts once, wherever it is known from", () => {
  const store = openTestStore();
  const content = "Li Lei came. Li sang, and L. clapped for Li Lei. Lily listened.";
  const person = remember(store, { ...PERSON, aliases: ["Li", "L"] }, { content });
  const { memoryId, sourceId, chunkId } = person;
  const count = (time = now) => entityAttention(store, { now: time }).get(memoryId)?.mentionCount;
  const nodeIds = [memoryId];
  const mention = { kind: "mention", sourceId, nodeIds, occurredAt: at } as const;
  recordAttention(store, { ...mention, eventKey: "located", chunkId, span: { start: 0, end: 6 } });
  recordAttention(store, { ...mention, eventKey: "somewhere" });
  expect(count()).toBe(3);

  expect(recordAttention(store, { ...research("run"), nodeIds })).toEqual({ recorded: true });
  expect(recordAttention(store, { ...research("run"), nodeIds })).toEqual({ recorded: false });
  expect([count(), count("2020-01-01")]).toEqual([4, 0]);

  const fact = { assetClass: "knowledge", kind: "claim", name: "Li Lei is ill" } as const;
  const secret = remember(store, fact, { source: { sourceId } });
  expect(count()).toBe(5);
  store.graph.patchNode(secret.memoryId, { callPolicy: "restricted" });
  expect(count()).toBe(4);
});

test("what else a message tells still counts when one thing in it was forgotten", () => {
  const store = openTestStore();
  const content = "Rent is due. Li Lei is ill. Han Mei came.";
  const han = remember(store, { ...PERSON, name: "Han Mei" }, { content, quote: "Han Mei came" });
  const { chunkId } = han;
  const fact = { assetClass: "knowledge", kind: "claim", name: "Illness" } as const;
  const secret = remember(store, fact, { content, quote: "Li Lei is ill", evidence: { chunkId } });
  store.graph.patchNode(secret.memoryId, { callPolicy: "restricted" });
  const counted = entityAttention(store, { now }).get(han.memoryId);
  expect(counted).toMatchObject({ mentionCount: 1, lastMentionAt: expect.any(String) });
});

test.each([
  [{ name: "New remote control" }, "We want a new remote control.", 1],
  [{ name: "Will" }, "Will you come? I will.", 1],
  [{ name: "Ada Moor", aliases: ["Project Manager"] }, "ADA MOOR asked the project manager.", 1],
])("%j is named in %j %i times", (entity, content, times) => {
  const store = openTestStore();
  const { memoryId } = remember(store, { ...PERSON, ...entity }, { content });
  expect(entityAttention(store, { now }).get(memoryId)?.mentionCount).toBe(times);
});

test("the family mark and recorded attention outlive a merge", () => {
  const store = openTestStore();
  const { evidenceId } = remember(store, PERSON, { memoryId: "node_a", quote: "my brother" });
  remember(store, PERSON, { memoryId: "node_b", quote: "he" });
  setEntityFamily(store, { nodeId: "node_a", isFamily: true, evidenceIds: [evidenceId] });
  recordAttention(store, { ...research("one"), nodeIds: ["node_a"] });
  recordAttention(store, { ...research("both"), nodeIds: ["node_a", "node_b"] });
  const pair = { candidateId: "pair", aId: "node_a", bId: "node_b", kind: "person" } as const;
  const open = { reason: "same_name", status: "pending", createdAt: at, decidedAt: null } as const;
  store.merges.propose({ ...pair, ...open });
  decideMerge(store, "pair", "confirmed", "node_b");
  expect(Object.fromEntries(entityAttention(store, { now }))).toMatchObject({
    node_b: {
      isFamily: true,
      mentionCount: 2,
      lastAt: at,
      familyEvidenceIds: [expect.any(String)],
    },
  });

  const nodeId = remember(store, { ...PERSON, kind: "org" }).memoryId;
  expect(() => setEntityFamily(store, { nodeId, isFamily: true })).toThrow("人物实体");
});
