import { expect, test } from "vitest";
import type { ChunkRecord, SettingKey, SourceRecord } from "#store";
import { stagedRun } from "#test/samples/run";
import { openTestStore } from "#test/samples/store";
import { publishRun, sourceAttributionKey } from "./index.ts";

const TEXT = "我觉得秋天最好。";

/** Publishes one opinion and one event of the user's own, as a model claims, and returns whose they are. */
function publishClaimed(
  source: Partial<SourceRecord>,
  chunk: Partial<ChunkRecord>,
  opinion: object = {},
  settings: Record<string, unknown> = {},
) {
  const store = openTestStore();
  for (const [key, value] of Object.entries(settings)) store.settings.set(key as SettingKey, value);
  const evidence = [{ quote: TEXT }];
  const own = { assertedBy: "user", attributionBasis: "explicit", stance: "endorsed" };
  const asset = { id: "a1", assetClass: "cognition", kind: "opinion", name: "秋天最好", evidence };
  const event = { eventType: "event", title: "秋天", subjectKind: "self", evidence };
  const { runId } = stagedRun(
    store,
    [{ text: TEXT, chunk, assets: [{ ...asset, ...own, ...opinion }], events: [event] }],
    source,
  );
  const [outcome] = publishRun(store, runId).result!;
  const { assetClass, assertedBy, assertedName, attributionBasis, stance } = store.graph.getNode(
    outcome!.nodeIds[0]!,
  )!;
  const { subjectKind } = store.memory.get(outcome!.eventIds[0]!)!;
  return [assetClass, assertedBy, assertedName, attributionBasis, stance, subjectKind];
}

const DOCUMENT: Partial<SourceRecord> = { sourceId: "source_1", mediaType: "document" };
const CHAT: Partial<SourceRecord> = { mediaType: "conversation", ingestVia: "chat" };
const MESSAGE: Partial<SourceRecord> = {
  ingestVia: "mcp",
  originSessionId: "session_1",
  pipelineStats: { ingestOrigin: { origin: "user_sent", messageId: "m1" } },
};
const speaker = (name: string): Partial<ChunkRecord> => ({
  speakerRole: "other_person",
  anchor: { speaker: name },
});
const authorsAreUser = {
  "source-attribution:source_1:author": { assertedBy: "user", assertedName: null },
};

test.each([
  ["an uploaded document", DOCUMENT, {}, {}, {}, ["author", null, "source_identity", "quoted"]],
  [
    "a document whose author the user said to be",
    DOCUMENT,
    {},
    { stance: "quoted" },
    authorsAreUser,
    ["user", null, "source_identity", "undecided", "self"],
  ],
  [
    "the user's turn",
    CHAT,
    { speakerRole: "user" },
    {},
    {},
    ["user", null, "explicit", "endorsed", "self"],
  ],
  [
    "the assistant's turn",
    CHAT,
    { speakerRole: "assistant" },
    {},
    {},
    ["unknown", null, "unknown", "endorsed"],
  ],
  ["a message of the user's", MESSAGE, {}, {}, {}, ["user", null, "explicit", "endorsed", "self"]],
  [
    "somebody else's words in a meeting",
    { mediaType: "conversation" },
    speaker("林岚"),
    {},
    {},
    ["unknown", "林岚", "unknown", "endorsed"],
  ],
] as const)(
  "what a model calls the user's own, in %s",
  (_, source, chunk, opinion, settings, whose) => {
    const [assertedBy, assertedName, basis, stance, subject = "unknown"] = whose;
    expect(publishClaimed(source, chunk as Partial<ChunkRecord>, opinion, settings)).toEqual([
      "cognition",
      assertedBy,
      assertedName,
      basis,
      stance,
      subject,
    ]);
  },
);

test("whom the user settled as the holder, no reference of the model's replaces", () => {
  const store = openTestStore();
  const settled = { assertedBy: "user", assertedName: null, assertedEntityId: null };
  store.settings.set(sourceAttributionKey("source_1", { assertedName: "author" })!, settled);
  const person = { id: "p1", assetClass: "entity", kind: "person", name: "林岚" };
  const opinion = { id: "a1", assetClass: "cognition", kind: "opinion", name: "秋天最好" };
  const assets = [{ ...opinion, assertedRef: "p1", evidence: [{ quote: TEXT }] }, person];
  const { runId } = stagedRun(store, [{ text: TEXT, assets }], DOCUMENT);
  const [nodeId] = publishRun(store, runId).result![0]!.nodeIds;
  const node = store.graph.getNode(nodeId!);
  expect(node).toMatchObject({ assertedBy: "user", assertedEntityId: null });
});

const estimate = (content: number, attribution: number) => ({
  classification: {
    content: { knowledge: content, opinion: content, memory: 0 },
    attribution: { self: attribution, other: attribution, unknown: 0 },
  },
});
const FACT = { assetClass: "knowledge", kind: "claim", assertedBy: "author", stance: "quoted" };
const meeting = { mediaType: "conversation" } as const;

test.each([
  ["a sure fact", { ...FACT, ...estimate(0.8, 0) }, ["knowledge", "author", "explicit"]],
  ["a doubtful fact", { ...FACT, ...estimate(0.79, 1) }, ["cognition", "unknown", "unknown"]],
  [
    "a doubtful opinion that somebody voices",
    { assertedBy: "other_person", assertedName: "林岚", ...estimate(0.1, 0.1) },
    ["cognition", "other_person", "explicit"],
  ],
  [
    "the same in English",
    {
      assertedBy: "other_person",
      assertedName: "Kim",
      evidence: [{ quote: "Kim believes that autumn is best" }],
      ...estimate(0.1, 0.1),
    },
    ["cognition", "other_person", "explicit"],
  ],
  [
    "the same in Traditional Chinese",
    {
      assertedBy: "other_person",
      assertedName: "李明",
      evidence: [{ quote: "李明認為秋天最好" }],
      ...estimate(0.1, 0.1),
    },
    ["cognition", "other_person", "explicit"],
  ],
  [
    "an opinion of a doubtful holder",
    { assertedBy: "other_person", evidence: [], ...estimate(0.9, 0.7) },
    ["cognition", "unknown", "unknown"],
  ],
])("%s is classified", (_, asset, [assetClass, assertedBy, basis]) => {
  const published = publishClaimed(meeting, {}, asset);
  expect([published[0], published[1], published[3]]).toEqual([assetClass, assertedBy, basis]);
});

test("a threshold that is none stops publishing", () => {
  const settings = { "cognition-classification:thresholds": { content: 1.5 } };
  expect(() => publishClaimed(DOCUMENT, {}, {}, settings)).toThrow("无效的分类/归属阈值");
});

test.each([
  [{ assertedBy: "other_person", assertedName: " Lin Lan " }, "source-attribution:s:linlan"],
  [{ assertedBy: "user", attributes: { sourceSpeaker: "author" } }, "source-attribution:s:author"],
  [{ assertedBy: "other_person", attributes: { sourceSpeaker: "林岚" } }, null],
] as const)("the holder %j is settled for a record under %s", (assertion, key) => {
  expect(sourceAttributionKey("s", assertion)).toBe(key);
});
