/*
 * Builds libraries as an earlier process could have left them and checks which records are read
 * again, from which source and under which run. add stores a record with its chunks and addRun
 * gives it a run in a chosen status; the planning functions then turn them into entries for
 * startJob. The scripted model notes each text in read, so a test can compare what the model was
 * given with what was kept.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { reloadConfig } from "#configuration";
import { setEngineResolver } from "#engine";
import { onMemoryChanged, onProcessingFinished } from "#memory";
import { createRun, failRun, recordRunEngine } from "#publishing";
import { blobPath, saveBlob, writeSession } from "#records";
import type { SourceRecord, SqliteStoreImpl } from "#store";
import { jobEnd } from "#test/job-end";
import { sampleChunk, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import type { RunStatus } from "#vocabulary";
import {
  planResume,
  planRetries,
  recoverEntry,
  recoverInterruptedRuns,
  startJob,
} from "./index.ts";

const USER = "local";
let blobs: string;
let store: SqliteStoreImpl;
let read: string[];
/**
 * Called after a text is noted and before the model answers, so a test can change the disk in the
 * middle of a job.
 */
let onRead: (text: string) => unknown;

beforeEach(() => {
  blobs = mkdtempSync(join(tmpdir(), "kestrilon-recovery-"));
  // One record at a time fixes the order of read, and lets a test remove a file between one record
  // and the next.
  reloadConfig({
    KESTRILON_BLOB_DIR: blobs,
    KESTRILON_EXTRACT_GLEANING: "0",
    KESTRILON_INGEST_CONCURRENCY: "1",
  });
  store = openTestStore();
  read = [];
  onRead = () => {};
  useEngine(
    scriptedEngine((text) => {
      read.push(text.trim());
      onRead(text);
      return { skill: "knowledge-extract", summary: "…" };
    }),
  );
});
afterEach(() => {
  store.close();
  setEngineResolver(null);
  reloadConfig();
  rmSync(blobs, { recursive: true });
});

/**
 * Ordinals count from 0 in the order given. The returned object is the record as inserted; what is
 * written to the store later has to be fetched again.
 */
function add(fields: Partial<SourceRecord>, chunks: string[] = []): SourceRecord {
  const source = sampleSource({ titleOrigin: "user", chunkCount: chunks.length, ...fields });
  const { sourceId } = source;
  store.sources.insert(source);
  store.chunks.insertMany(
    chunks.map((content, ordinal) => sampleChunk({ sourceId, ordinal, content })),
  );
  return source;
}

/**
 * Goes to createRun directly, not through enqueueRun, so that a record can have combinations such
 * as a waiting run followed by a done one.
 */
function addRun({ sourceId }: SourceRecord, status: RunStatus = "queued") {
  const coverage = { anchors: [] };
  const run = { sourceId, contentVersion: 1, kind: "full", coverage, params: {} } as const;
  return createRun(store, { ...run, initialStatus: status });
}

const original = (name: string, text: string) => saveBlob(new TextEncoder().encode(text), name).uri;

const EXPORT = JSON.stringify(
  ["春天", "夏天"].map((name, index) => ({
    uuid: `c${index}`,
    name,
    chat_messages: [{ sender: "human", text: `${name}去哪里好` }],
  })),
);

test("after a restart each unfinished record is read from what the library kept", async () => {
  const archive = { uri: original("chats.json", EXPORT), docFormat: "conversation_md" } as const;
  // In order: an original wins over stored chunks; a missing original falls back to them, joined
  // without a gap; two conversations are picked from one archive by filename; one that the archive
  // doesn't contain falls back to its chunk; the last has neither and must wait. That makes 5
  // resumed and 1 waiting.
  const records = [
    add({ uri: original("x.md", "Sharp"), originalFilename: "C# notes.md" }, ["old"]),
    add({ uri: "lost.pdf", originalFilename: "lost.pdf" }, ["Alpha, ", "Bravo"]),
    add({ ...archive, originalFilename: "chats.json#c0" }),
    add({ ...archive, originalFilename: "chats.json#c1" }),
    add({ ...archive, originalFilename: "chats.json#c9" }, ["kept"]),
    add({ originalFilename: "nothing left.txt" }),
  ];
  const runs = records.map((source) => addRun(source, "running"));
  // The archive is opened for the first of its conversations only.
  onRead = (text) => text.includes("春天") && rmSync(blobPath(archive.uri));

  const finished = new Promise((resolve) => onProcessingFinished(resolve));
  expect(await recoverInterruptedRuns(store, USER)).toEqual({ resumed: 5, waiting: 1 });
  // Nothing is left for a second call: the job holds five of the runs, and the sixth is waiting, a
  // status that isn't searched for.
  expect(await recoverInterruptedRuns(store, USER)).toEqual({ resumed: 0, waiting: 0 });
  await finished;
  expect(read).toEqual([
    "Sharp",
    "Alpha, Bravo",
    "会话「春天」\n\n我: 春天去哪里好",
    "会话「夏天」\n\n我: 夏天去哪里好",
    "kept",
  ]);
  const states = runs.map(({ runId }) => store.runs.getRun(runId)!.status);
  expect(states).toEqual(["done", "done", "done", "done", "done", "waiting"]);
});

test("a conversation goes on from its new turns, a recording under its first title", () => {
  const conversation = add({ mediaType: "conversation" }, ["old turn", "new turn"]);
  const pending = { itemId: "i2", ts: 2, cursor: 1 };
  writeSession(store, conversation.sourceId, { lastItemId: "i1", lastTs: 1, pending });
  // Cursor 1 counts only because a chunk with ordinal 1 is stored. The entry then carries no text
  // and no load, as the new turns are already among the chunks.
  expect(recoverEntry(store, store.sources.get(conversation.sourceId)!)).toEqual({
    sourceId: conversation.sourceId,
    title: "记录",
    session: { cursor: 1 },
  });

  const media = { uri: "0a.m4a", originalFilename: "talk.m4a", userTitle: "Retitled" };
  const talk = add({ ...media, mediaType: "audio" }, ["会话「talk」\n\n", "我: hello"]);
  // The new title names the entry, but headerTitle comes from the first chunk, so a second
  // transcript begins with the same head.
  expect(recoverEntry(store, talk)).toMatchObject({
    title: "Retitled",
    audio: { uri: "0a.m4a", mime: "audio/mp4", headerTitle: "talk" },
  });
});

test("only what is unfinished and still there is read again", async () => {
  const records = {
    running: add({}, ["…"]),
    done: add({}, ["…"]),
    stamped: add({ pipelineStats: { extractedAt: "2026-03-01T08:00:00.000Z" } }, ["…"]),
    empty: add({}),
    failed: add({}, ["Alpha"]),
    waiting: add({}, ["Bravo"]),
    fresh: add({}, ["Charlie"]),
  };
  addRun(records.running, "running");
  addRun(records.done, "done");
  const failed = addRun(records.failed, "running");
  failRun(store, failed.runId, "no answer");
  const waiting = addRun(records.waiting, "waiting");

  // A record without a run counts as done if it has extractedAt, else as interrupted; of the
  // latter, empty is refused for want of text and fresh gets a new run. The failed and the waiting
  // record keep their run ids.
  const { entries, refused } = await planRetries(store, Object.values(records));
  expect(refused.map(({ code, extractStatus }) => [code, extractStatus])).toEqual([
    ["source_extracting", "running"],
    ["source_already_done", "done"],
    ["source_already_done", "done"],
    ["source_text_missing", "interrupted"],
  ]);
  expect(entries.slice(0, 2).map(({ runId }) => runId)).toEqual([failed.runId, waiting.runId]);
  expect(store.runs.getRun(failed.runId)).toMatchObject({ status: "running", attempt: 2 });
  expect(await jobEnd(startJob(store, USER, entries, 0, 0))).toMatchObject({ succeeded: 3 });
  expect(read).toEqual(["Alpha", "Bravo", "Charlie"]);
});

test("a record that can't be readied leaves the others of its batch to be read", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  // This record was never inserted under its new id. An image needs only its uri to make an entry,
  // so the failure comes when a run is to be created for it.
  const gone = { ...add({}), sourceId: "gone", uri: "0a.png", mediaType: "image" } as const;
  const { entries, refused } = await planRetries(store, [gone, add({}, ["Alpha"])]);
  expect(refused).toMatchObject([{ code: "internal" }]);
  expect(entries).toHaveLength(1);
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test("a waiting run that a later one has followed is not resumed", async () => {
  const [overtaken, latest] = [add({}, ["Alpha"]), add({}, ["Bravo"])];
  addRun(overtaken, "waiting");
  // The later run makes the waiting one obsolete, so its record is left out altogether and isn't
  // listed as refused either.
  addRun(overtaken, "done");
  const { runId } = addRun(latest, "waiting");
  expect(await planResume(store)).toMatchObject({ entries: [{ runId }], refused: [] });
});

test("a text whose storing was cut off is not read as if it were whole", async () => {
  const source = add({ pipelineStats: { chunkedHash: "" } }, ["The first third"]);
  expect(await planRetries(store, [source])).toMatchObject({
    entries: [],
    refused: [{ code: "source_text_missing" }],
  });
});

// The first two runs lose their recorded model, one for its failKind and one because the resolver
// returns null for it, and so get the usual one. An ordinary failure leaves the choice alone, so
// old/model is asked again.
test.each([
  ["that saw no pictures", "old/blind", "vision_unsupported", "test/scripted"],
  ["that is gone", "gone/model", null, "test/scripted"],
  ["that only failed", "old/model", null, "old/model"],
] as const)("a retry after a model %s", async (_, model, failKind, expected) => {
  const engine = scriptedEngine();
  const usual = { provider: "kestrilon", model: "test/scripted", thinkingOptionId: null } as const;
  setEngineResolver(async (asked) =>
    asked?.model === "gone/model"
      ? null
      : { engine, resolved: { ...usual, model: asked?.model ?? usual.model } },
  );
  const source = add({ mediaType: "image", uri: original("lake.png", "pixels") });
  const { runId } = addRun(source);
  recordRunEngine(store, runId, { ...usual, model });
  failRun(store, runId, "no", failKind);
  const { entries } = await planRetries(store, [source]);
  await jobEnd(startJob(store, USER, entries, 0, 0));
  expect(store.runs.getRun(runId)).toMatchObject({
    status: "done",
    params: { engine: { model: expected } },
  });
});

test("the text of a record that waits for a model is announced once it is stored", async () => {
  useEngine(null);
  const source = add({ uri: original("note.md", "Some words"), originalFilename: "note.md" });
  const chunkCounts: number[] = [];
  // The count is read inside the listener, so a single 1 shows that the chunk was stored before
  // the news went out, and that it went out once.
  const forget = onMemoryChanged(({ changed }) => {
    if (changed.sourceIds.includes(source.sourceId))
      chunkCounts.push(store.sources.get(source.sourceId)!.chunkCount);
  });
  await jobEnd(startJob(store, USER, (await planRetries(store, [source])).entries, 0, 0));
  forget();
  expect(chunkCounts).toEqual([1]);
});
