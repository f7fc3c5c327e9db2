/*
 * Runs the queue against a fresh test store, a scripted model and a temporary folder for each
 * test, then looks at what is left on runs, records and jobs. queued stores a record with its run
 * and gives back the entry, which goes to startJob for a whole job or straight to runEntry for a
 * single outcome. Where timing matters, patientEngine keeps a model call open while the test
 * cancels the run, takes the model away or closes the store.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { reloadConfig } from "#configuration";
import { setEngineResolver } from "#engine";
import { cancelRun, recoverRun } from "#publishing";
import {
  saveBlob,
  setTranscriber,
  zeroTally,
  type Transcriber,
  type TranscriptSentence,
} from "#records";
import { withLocale } from "#requests";
import type { SqliteStoreImpl } from "#store";
import { jobEnd } from "#test/job-end";
import { sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import {
  abortRun,
  activeRunCount,
  cancelAllRunsForWipe,
  connectionOf,
  enqueueRun,
  getJob,
  hasActiveJobs,
  planResume,
  recoverInterruptedRuns,
  runEntry,
  startJob,
  summaryLine,
  type IngestQueueEntry,
} from "./index.ts";

const USER = "local";
let blobs: string;
let store: SqliteStoreImpl;

beforeEach(() => {
  blobs = mkdtempSync(join(tmpdir(), "kestrilon-queue-"));
  reloadConfig({ KESTRILON_BLOB_DIR: blobs, KESTRILON_EXTRACT_GLEANING: "0" });
  store = openTestStore();
  useEngine(scriptedEngine());
});
// The resolver, the transcriber and the configuration live outside the store, so they are put back
// here or the next test would inherit them. The store closes before the folder goes, since one
// test keeps its database file in there.
afterEach(() => {
  store.close();
  setEngineResolver(null);
  setTranscriber(null);
  reloadConfig();
  rmSync(blobs, { recursive: true });
});

/** A record with its run and its place in a line. */
async function queued(content: string, more: Partial<IngestQueueEntry> = {}) {
  const source = sampleSource({ docFormat: "plain_text" });
  store.sources.insert(source);
  const { sourceId } = source;
  const { runId } = await enqueueRun(store, { sourceId, kind: "full" });
  return { sourceId, runId, title: content, content, ...more };
}

const statusOf = ({ runId }: { runId: string }) => store.runs.getRun(runId)?.status;
const statsOf = ({ sourceId }: { sourceId: string }) => store.sources.get(sourceId)!.pipelineStats;

/** A model that answers a text only when it is told to. */
function patientEngine() {
  const asked: { text: string; answer: (says?: object) => void; fail: (error: Error) => void }[] =
    [];
  const listeners: (() => void)[] = [];
  useEngine(
    scriptedEngine((text) => {
      const { promise, resolve, reject } = Promise.withResolvers<object>();
      const says = { skill: "knowledge-extract", summary: text };
      asked.push({ text, answer: (more) => resolve({ ...says, ...more }), fail: reject });
      // splice empties the list before anyone is woken, so a waiter that finds its call still
      // missing can sign up again for the next one.
      for (const listener of listeners.splice(0)) listener();
      return promise;
    }),
  );
  return {
    asked,
    /** The call with this number, once it has been made. */
    async call(index: number) {
      // Being woken only means that some call was made, so the length is checked again. With one
      // call made, call(2) waits at lengths 1 and 2 and returns asked[2] at length 3.
      while (asked.length <= index) await new Promise<void>((next) => listeners.push(next));
      return asked[index]!;
    },
  };
}

test("without a model records wait with a readable text, and are read once when there is one", async () => {
  useEngine(null);
  const entries = [await queued("Alpha"), await queued("Bravo")];
  const job = startJob(store, USER, entries, 0, 0);
  expect(await jobEnd(job)).toMatchObject({
    total: 2,
    waiting: 2,
    sources: [{ waitReason: "no_model" }, {}],
  });
  // The text is read inside the callback because the locale decides its language; the other tests
  // read it without one and get Chinese.
  expect(withLocale("en", () => job.statusText)).toBe(
    "Received 2 items; will process once a model is set up",
  );
  const texts = entries.map(({ sourceId }) => store.chunks.listBySource(sourceId)[0]!.content);
  expect(texts).toEqual(["Alpha", "Bravo"]);
  expect(activeRunCount(store)).toBe(0);

  const read: string[] = [];
  useEngine(
    scriptedEngine((text) => {
      read.push(text);
      return { skill: "knowledge-extract", summary: "…" };
    }),
  );
  // No job holds the two runs yet, so each of the five plans lists both, and ten entries go into
  // five jobs. Once those are started, planResume passes over the runs they hold.
  const plans = await Promise.all(Array.from({ length: 5 }, () => planResume(store)));
  const jobs = plans.map((plan) => startJob(store, USER, plan.entries, 0, 0));
  expect(await planResume(store)).toEqual({ entries: [], refused: [] });
  await Promise.all(jobs.map(jobEnd));
  expect(entries.map(statusOf)).toEqual(["done", "done"]);
  // One record can take more than one call, so only calls with a record's own text are counted.
  // Sorting removes the order in which the jobs reached them.
  expect(read.filter((text) => text === "Alpha" || text === "Bravo").toSorted()).toEqual([
    "Alpha",
    "Bravo",
  ]);
});

test("a model that goes away before a record's turn fails nothing", async () => {
  const model = patientEngine();
  // With one extraction at a time, Bravo's turn comes only after Alpha is through, and by then the
  // model is gone.
  reloadConfig({ KESTRILON_BLOB_DIR: blobs, KESTRILON_EXTRACT_CONCURRENCY: "1" });
  const [first, second] = [await queued("Alpha"), await queued("Bravo")];
  const attempts = [runEntry(store, USER, first), runEntry(store, USER, second)];
  const call = await model.call(0);
  useEngine(null);
  call.fail(new Error("no such model"));
  // Alpha goes on with the model it began with and asks again after the first error, so it takes
  // two failures to end its run. Bravo has made no call and is held.
  (await model.call(1)).fail(new Error("no such model"));
  expect(await Promise.all(attempts)).toMatchObject([{ ok: false }, { ok: "held" }]);
  expect([first, second].map(statusOf)).toEqual(["failed", "waiting"]);
});

test("a second entry for a run waits for the first and does only what is left", async () => {
  const model = patientEngine();
  const entry = await queued("Alpha");
  const [first, second] = [runEntry(store, USER, entry), runEntry(store, USER, entry)];
  (await model.call(0)).answer();
  (await model.call(1)).answer({ title: "标题" });
  expect(await first).toMatchObject({ ok: true });
  // The second attempt finds the run done when its turn comes, so it succeeds with nothing
  // counted. Both model calls were the first attempt's.
  expect(await second).toEqual({ ok: true, tally: zeroTally() });
  expect(model.asked.length).toBe(2);
});

test("a failure is recorded once, on the run and on the record", async () => {
  const model = patientEngine();
  const entry = await queued("Alpha");
  const attempts = [runEntry(store, USER, entry), runEntry(store, USER, entry)];
  // Both calls belong to the first attempt, which asks once more after an error. The second
  // attempt repeats the recorded outcome without a call, and failedAt stays as it was.
  for (const call of [0, 1]) (await model.call(call)).fail(new Error("no such model"));
  const outcome = { ok: false, error: "extract generateObject failed: no such model" };
  expect(await attempts[0]).toEqual(outcome);
  const { failedAt, lastError } = statsOf(entry);
  expect(lastError).toBe(outcome.error);
  expect(await attempts[1]).toEqual(outcome);
  expect(statsOf(entry).failedAt).toBe(failedAt);
  expect(store.runs.getRun(entry.runId)).toMatchObject({ status: "failed", error: outcome.error });
  expect(model.asked.length).toBe(2);
});

test("a run that is cancelled and set going again is read by the new attempt alone", async () => {
  const model = patientEngine();
  const entry = await queued("Alpha");
  const old = runEntry(store, USER, entry);
  const call = await model.call(0);
  // cancelRun changes the stored run, while abortRun reaches the attempt under way and returns
  // true because there is one. The run is set going again before the old attempt has ended, so its
  // late error must not land on a record that is being read anew.
  cancelRun(store, entry.runId);
  expect(abortRun(entry.runId)).toBe(true);
  recoverRun(store, entry.runId);
  const next = runEntry(store, USER, entry);
  call.fail(new Error("too late"));
  expect(await old).toMatchObject({ ok: false });
  expect(statsOf(entry).lastError).toBeUndefined();

  (await model.call(1)).answer();
  (await model.call(2)).answer();
  expect(await next).toMatchObject({ ok: true });
  expect(store.runs.getRun(entry.runId)).toMatchObject({ status: "done", attempt: 2 });
  expect(abortRun(entry.runId)).toBe(false);
});

test("a cancelled entry counts as a failure of the job and leaves its record alone", async () => {
  const [cancelled, empty] = [await queued("Alpha"), await queued("")];
  cancelRun(store, cancelled.runId);
  const job = startJob(store, USER, [cancelled, empty, empty], 0, 1);
  expect(job.runIds).toEqual([cancelled.runId, empty.runId]);
  expect(hasActiveJobs()).toBe(true);
  const { total, sources } = await jobEnd(job);
  // The cancelled run is missing from total and sources but still counts as a failure. Together
  // with the empty text that makes 2 failures beside a total of 1, and the repeated entry adds
  // nothing.
  expect({ total, sources }).toMatchObject({
    total: 1,
    sources: [{ runId: empty.runId, waitReason: null }],
  });
  expect(job).toMatchObject({
    stage: "failed",
    statusText: "已整理完成(1 项未处理,2 项失败)",
    errorMessage: "没有可整理的正文",
  });
  expect(statsOf(cancelled).lastError).toBeUndefined();
  expect(hasActiveJobs()).toBe(false);

  const error = "run 不存在:run_gone";
  expect(await runEntry(store, USER, { ...empty, runId: "run_gone" })).toEqual({
    ok: false,
    error,
  });
});

test("a new run takes the place of those that waited", async () => {
  useEngine(null);
  // Without a model the run starts out waiting, and such a run gives way to a new one. A run that
  // is already queued doesn't: asking again returns the same id.
  const waiting = await queued("Alpha");
  useEngine(scriptedEngine());
  const { sourceId } = waiting;
  const next = await enqueueRun(store, { sourceId, kind: "full" });
  expect([statusOf(waiting), next.status]).toEqual(["cancelled", "queued"]);
  expect((await enqueueRun(store, { sourceId, kind: "full" })).runId).toBe(next.runId);
  expect(activeRunCount(store)).toBe(1);
});

test("closing the library leaves its runs to the next opening", async () => {
  const file = join(blobs, "memory.sqlite");
  store.close();
  store = openTestStore(file);
  const model = patientEngine();
  const entries = [await queued("Alpha"), await queued("Bravo")];
  // One record at a time, so that Alpha is running and Bravo still queued when the store closes.
  reloadConfig({ KESTRILON_BLOB_DIR: blobs, KESTRILON_INGEST_CONCURRENCY: "1" });
  const job = startJob(store, USER, entries, 0, 0);
  const call = await model.call(0);
  // Both runs have a status that recovery looks for, but this process holds them, so they are
  // passed over.
  expect(await recoverInterruptedRuns(store, USER)).toEqual({ resumed: 0, waiting: 0 });
  store.close();
  // The answer comes when its store is closed already. Both runs must keep their status, because
  // queued and running are what recoverInterruptedRuns searches for after the next opening.
  call.answer();
  expect(getJob(job.jobId)).toBeNull();

  store = openTestStore(file);
  expect(entries.map(statusOf)).toEqual(["running", "queued"]);
});

const sentence = (text: string, speaker: string, beginMs: number): TranscriptSentence => {
  return { text, speaker, beginMs, endMs: beginMs + 900 };
};

test("a recording is transcribed first, and its record says how long it is", async () => {
  const { uri } = saveBlob(new TextEncoder().encode("sound"), "talk.mp3");
  const lines: string[] = [];
  const transcribe = Promise.withResolvers<Awaited<ReturnType<Transcriber["transcribe"]>>>();
  setTranscriber({
    transcribe(_recording, { onStatus }) {
      // job and entry are declared further down. Reading them here works because the transcriber
      // is called only after startJob has returned; a call from within startJob would find job not
      // yet initialized.
      for (const status of ["uploading", "running", "reconnecting"] as const) {
        onStatus?.(status);
        lines.push(
          `${job.stage} ${job.connection} ${connectionOf(entry.sourceId)} ${job.statusText}`,
        );
      }
      return transcribe.promise;
    },
  });
  const audio = { uri, mime: "audio/mpeg", headerTitle: "旧标题" };
  const entry = await queued("", { title: "talk", content: undefined, audio });
  const job = startJob(store, USER, [entry], 0, 0);
  const end = jobEnd(job);
  // The last sentence ends at 1000 + 900 = 1900 ms, which is also the length of the recording. The
  // record keeps whole seconds, so 1.9 becomes 2.
  transcribe.resolve({
    text: "",
    sentences: [sentence("你好", "0", 0), sentence("再见", "1", 1000)],
    durationMs: 1900,
    provider: "test",
  });
  expect(await end).toMatchObject({ succeeded: 1 });
  expect(lines).toEqual([
    "transcribing online online 已整理 0/1,正在上传录音 talk…",
    "transcribing online online 已整理 0/1,正在转写 talk…",
    "transcribing waiting_network waiting_network 已整理 0/1,连接中断，等待恢复后继续整理 talk…",
  ]);
  expect(connectionOf(entry.sourceId)).toBe("online");
  expect(store.sources.get(entry.sourceId)).toMatchObject({
    docFormat: "conversation_md",
    durationSec: 2,
  });
  // The head of the text keeps the earlier title although the entry is now called talk.
  expect(store.chunks.listBySource(entry.sourceId)[0]!.content.trim()).toBe("会话「旧标题」");
});

test("a transcript that comes after its run was cancelled leaves the record as it is", async () => {
  const { uri } = saveBlob(new TextEncoder().encode("sound"), "talk.mp3");
  const entry = await queued("", { content: undefined, audio: { uri, mime: "audio/mpeg" } });
  setTranscriber({
    async transcribe() {
      // The run is cancelled while its transcriber is at work. Comparing the whole record
      // afterwards also covers the format and the length, which a transcript that is accepted
      // would change.
      cancelRun(store, entry.runId);
      abortRun(entry.runId);
      return { text: "你好", sentences: [], durationMs: 1900, provider: "test" };
    },
  });
  const before = store.sources.get(entry.sourceId);
  expect(await runEntry(store, USER, entry)).toMatchObject({ ok: false });
  expect(store.sources.get(entry.sourceId)).toEqual(before);
});

test("before a wipe every run is cancelled, and one that doesn't stop is not waited for", async () => {
  const model = patientEngine();
  const [stubborn, next] = [await queued("Alpha"), await queued("Bravo")];
  const attempt = runEntry(store, USER, stubborn);
  const call = await model.call(0);
  // With a wait of 0 the open model call isn't waited for: both runs are cancelled, Bravo's before
  // it began, but settled is false. Alpha's late answer must then leave no nodes behind.
  expect(await cancelAllRunsForWipe(store, 0)).toEqual({ cancelled: 2, settled: false });
  expect([stubborn, next].map(statusOf)).toEqual(["cancelled", "cancelled"]);
  call.answer();
  expect(await attempt).toMatchObject({ ok: false });
  expect(store.graph.listNodes({})).toEqual([]);
  expect(await cancelAllRunsForWipe(store, 0)).toEqual({ cancelled: 0, settled: true });
});

// What else is counted decides the wording: 2 held with no success make the main sentence, while 1
// held beside 1 success goes into the brackets. The last row also has dictionaryPending at 5,
// which the line doesn't mention.
test.each([
  [{}, { succeeded: 2, dupCount: 2 }, "Processing complete (2 already added)"],
  [
    {},
    { held: 2, rejectedCount: 1 },
    "Received 2 items; will process once a model is set up (1 skipped)",
  ],
  [
    { cognition: 1, memories: 3, dropped: 2, dictionaryPending: 5 },
    { succeeded: 1, held: 1, failures: 1 },
    "Saved to memory: 1 insight · 3 memories (1 failed, 2 dropped (unknown type / empty / from earlier text), 1 waiting for a model)",
  ],
])("a job's summary names what is not zero: %o %o", (tally, counts, line) => {
  const none = { dupCount: 0, rejectedCount: 0, failures: 0, held: 0, succeeded: 0 };
  const summary = () => summaryLine({ ...zeroTally(), ...tally }, { ...none, ...counts });
  expect(withLocale("en", summary)).toBe(line);
});
