/*
 * Sends processing, ingest and clearing notices through the memory module to an observer, then
 * reads back what the test centre holds. The table covers how a finished job chooses its text and
 * target; the second test follows a text saved by a chat until the memory is cleared. The
 * observer's stop function goes to `onTestFinished`, so that no listener is left on the shared
 * module for the next case.
 */
import { expect, onTestFinished, test } from "vitest";
import * as notices from "#memory";
import { testCenter } from "#test/notification-center";
import { sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { observeProcessing } from "./index.ts";

/**
 * The title doubles as the id, which is why a target can be expected as `sourceId: "Tea"`.
 */
const sourcesOf = (...titles: string[]) =>
  titles.map((title) => ({ sourceId: title, title, runId: title, waitReason: null }));

// A row holds what differs from a plain successful job, and the items expected. An empty list
// demands that nothing was told, since arrays must match in length.
test.for<[Partial<notices.ProcessingFinishedNotice>, object[]]>([
  [
    {},
    [
      {
        body: "Tea has finished processing (1 item).",
        target: { type: "source", sourceId: "Tea" },
      },
    ],
  ],
  [
    { total: 2, failed: 1, sources: sourcesOf("Kiln", "Tea") },
    [
      {
        kind: "processing_failed",
        body: expect.stringMatching(/^Your material has 1 unfinished item\./),
        target: { type: "records" },
      },
    ],
  ],
  [{ failed: 1, waiting: 1 }, [{ body: "Tea is waiting for you to configure a model." }]],
  [{ sources: [] }, []],
  [{ libraryId: "another" }, []],
])("a job that ends with %j", ([outcome, expected]) => {
  const store = openTestStore();
  const { center } = testCenter();
  onTestFinished(observeProcessing(center, "default", { store }, notices));
  const job = { libraryId: store.libraryId, jobId: "job", sources: sourcesOf("Tea") };
  notices.emitProcessingFinished({
    ...job,
    total: 1,
    succeeded: 1,
    failed: 0,
    waiting: 0,
    ...outcome,
  });
  expect(center.list("system").items).toMatchObject(expected);
});

test("a text that a chat saved tells of itself and of its open words, until the memory is erased", () => {
  const store = openTestStore();
  const { center } = testCenter();
  onTestFinished(observeProcessing(center, "default", { store }, notices));
  const source = sampleSource();
  const { sourceId } = source;
  store.sources.insert(source);
  store.dictionary.upsert({
    term: "the Keeper",
    scopeDomain: "",
    targetNodeId: null,
    entryType: "term",
    exampleSpan: "",
    confirmedFrom: sourceId,
    status: "pending",
    createdAt: source.createdAt,
    updatedAt: source.createdAt,
  });
  const saved = {
    sessionId: "s1",
    runId: "run",
    title: "Tea",
    status: "done",
    origin: "user_sent",
  } as const;
  // Dropped, because the store has no such record. Both notices share a run and so an event key:
  // had this one been told, the next would pass as already seen.
  notices.emitIngestRecorded({ ...saved, sourceId: "of another library" });
  notices.emitIngestRecorded({ ...saved, sourceId });
  // The list is newest first, and the review is pushed after the result.
  expect(center.list("system").items).toMatchObject([
    {
      kind: "review_pending",
      body: expect.stringMatching(/^Tea has 1 term to/),
      target: { type: "review", sourceId },
    },
    { kind: "processing_done", target: { type: "source", sourceId } },
  ]);
  notices.emitMemoryCleared(store.libraryId);
  expect(center.counts().total).toBe(0);
});
