import { sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { expect, test } from "vitest";
import {
  commitSessionPending,
  sessionOf,
  stampExtracted,
  stampFailed,
  tallyOf,
  writeGeneratedTitle,
  writeSession,
  zeroTally,
} from "./index.ts";

function record(fields: Parameters<typeof sampleSource>[0] = {}) {
  const store = openTestStore();
  const { sourceId } = sampleSource();
  store.sources.insert(sampleSource({ sourceId, pipelineStats: {}, ...fields }));
  return { store, sourceId, read: () => store.sources.get(sourceId)! };
}

const knowledge = (n: number) => ({ ...zeroTally(), knowledge: n });

test("a record's statistics tell how its last extraction went", () => {
  const { store, sourceId, read } = record({ pipelineStats: { chunkedHash: "h" } });
  stampExtracted(store, sourceId, knowledge(3), "first", { recordIntro: "intro" });
  stampExtracted(store, sourceId, knowledge(2), "second", { accumulate: true });
  expect(read().pipelineStats).toMatchObject({ knowledge: 5, summary: "second", chunkedHash: "h" });
  expect(read().pipelineStats).not.toHaveProperty("recordIntro");

  stampFailed(store, sourceId, "too vague", "quality");
  stampFailed(store, sourceId, "offline", null);
  expect(read().pipelineStats).toMatchObject({ knowledge: 5, lastError: "offline" });
  expect(read().pipelineStats).not.toHaveProperty("extractedAt");
  expect(read().pipelineStats).not.toHaveProperty("failKind");

  expect(stampExtracted(store, sourceId, knowledge(4), "third")).toEqual(knowledge(4));
  expect(read().pipelineStats).toMatchObject({ knowledge: 4, extractedAt: expect.any(String) });
  expect(read().pipelineStats).not.toHaveProperty("lastError");
});

test("what a model returned is counted, whatever its shape", () => {
  const assets = [{ assetClass: "knowledge" }, null, "x", { assetClass: "entity" }];
  expect(tallyOf({ assets, memory_events: [1, 2], dictionary: "x" })).toEqual({
    ...zeroTally(),
    knowledge: 1,
    entity: 1,
    memories: 2,
  });
});

test("an increment's end becomes the last one seen once it is extracted", () => {
  const { store, sourceId, read } = record();
  writeSession(store, sourceId, {
    lastItemId: null,
    lastTs: 1,
    pending: { itemId: "b", ts: 2, cursor: 3 },
  });
  commitSessionPending(store, sourceId);
  commitSessionPending(store, sourceId);
  expect(sessionOf(read())).toEqual({ lastItemId: "b", lastTs: 2, pending: null });
  expect(sessionOf({ ...read(), pipelineStats: { session: { pending: {} } } })).toBeNull();
});

test.each([
  ["《Quarterly plan》。", "Quarterly plan"],
  [' "「A  b」"!! ', "A b"],
  ["《三体》读后感", "《三体》读后感"],
  ["Trip (May)", "Trip (May)"],
  ["《甲》与《乙》", "《甲》与《乙》"],
  ["「cut off", "cut off"],
  ["😀".repeat(30), `${"😀".repeat(19)}…`],
  [" 「」。 ", null],
])("a model's title %j becomes %j", (raw, title) => {
  const { store, sourceId, read } = record({ titleOrigin: "temp", generatedTitle: null });
  expect(writeGeneratedTitle(store, sourceId, raw)).toBe(title !== null);
  expect(read().generatedTitle).toBe(title);
});

test("a title that the user gave is never replaced", () => {
  const { store, sourceId } = record({ titleOrigin: "user" });
  expect(writeGeneratedTitle(store, sourceId, "x")).toBe(false);
  expect(writeGeneratedTitle(store, "nobody", "x")).toBe(false);
});
