/*
 * Drives the upload, ingest, resume and retry routes over HTTP against a library served for each
 * test, with a scripted engine in place of a real one. A request goes through library.ask, and
 * library.jobEnd waits for the job it started; whatever depends on the reading is asserted after
 * that. The hooks set up engine and library before each test and take both down after it, so tests
 * share no records.
 */
import { readdirSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ingestRoutes, type IngestItem } from "#api";
import { setEngineResolver } from "#engine";
import { getStoreProvider } from "#store";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";

const { commit, discard, ingest, resume, retry, retryMany, upload } = ingestRoutes;
let library: Awaited<ReturnType<typeof serveLibrary>>;

beforeEach(async () => {
  useEngine(scriptedEngine());
  library = await serveLibrary();
});
afterEach(async () => {
  setEngineResolver(null);
  await library[Symbol.asyncDispose]();
});

/**
 * The "note" field is there to be ignored. With no files the form still isn't empty, which lets
 * the first test ask for the "No files received" answer.
 */
const formOf = (...files: File[]) => {
  const form = new FormData();
  form.append("note", "not a file");
  for (const file of files) form.append("files", file);
  return form;
};
const text = (content: string, filename?: string): IngestItem => ({
  mediaType: "document",
  ingestVia: "paste",
  filename,
  content,
});

test("uploaded files become records once they are committed, and only once", async () => {
  // One good file and one refused: the refusal of the video must not stop the other.
  const files = [new File(["# 茶\n\n绿茶 很好喝。"], "茶 与 水.md"), new File(["..."], "clip.mp4")];
  const staged = (await library.ask(upload, { body: formOf(...files) })).body;
  expect(staged).toMatchObject({
    items: [{ title: "茶 与 水", mediaType: "document", docFormat: "markdown", segments: 1 }],
    rejected: [{ filename: "clip.mp4", reason: expect.stringContaining("Video") }],
    totalSegments: 1,
    totalCalls: 1,
  });
  expect(readdirSync(join(library.folder, "arrivals"))).toEqual([]);

  const params = { uploadId: staged.uploadId };
  const committed = (await library.ask(commit, { params })).body;
  expect(committed).toMatchObject({
    accepted: [{ filename: "茶 与 水.md", fileIndex: 0 }],
    rejected: [{ filename: "clip.mp4" }],
  });
  // The first commit uses the upload up, so committing again and discarding both find it gone.
  const expired = { status: 404, body: { code: "upload_expired" } };
  expect(await library.ask(commit, { params })).toMatchObject(expired);
  expect(await library.ask(discard, { params })).toMatchObject(expired);

  expect(await library.jobEnd(committed)).toMatchObject({
    stage: "done",
    result: { knowledge: 1 },
  });
  expect(await library.ask(upload, { body: formOf() })).toMatchObject({
    status: 400,
    body: { error: "No files received" },
  });
});

test("an upload that breaks off leaves nothing behind", async () => {
  // Keeps the error that the broken upload logs out of the test output.
  const log = vi.spyOn(console, "error").mockReturnValue();
  const { origin, token } = library.server;
  // Promises a million bytes and sends a few, so the server is still waiting for the rest when the
  // connection is cut.
  const sending = request(`${origin}/api/upload?token=${token}`, {
    method: "POST",
    headers: { "content-type": "multipart/form-data; boundary=x", "content-length": 1e6 },
  });
  // Destroying the request can raise an error event, which would be thrown if nothing listened.
  sending.on("error", () => {});
  const head = '--x\r\ncontent-disposition: form-data; name="f"; filename="a.txt"\r\n\r\n';
  sending.write(`${head}half a file`);
  const arrivals = join(library.folder, "arrivals");
  // Waits until the server has begun to store the file; cutting earlier would prove nothing about
  // the cleanup.
  await expect.poll(() => readdirSync(arrivals, { recursive: true })).toHaveLength(2);
  sending.destroy();
  await expect.poll(() => readdirSync(arrivals)).toEqual([]);
  log.mockRestore();
});

test("texts come in one by one: each is taken, known or refused with a reason", async () => {
  const long = "字".repeat(40_000);
  // Traced through the total: 6 characters of tea, then "1" and "2" make 80,006. "3" would make
  // 120,006 and is refused; the last text, with 7, brings it to 80,013 and fits. The text before
  // "1" has 40,001 characters and breaks the limit per item.
  const items: IngestItem[] = [
    text("绿茶 好喝。", "tea.md"),
    { ...text("…"), mediaType: "audio" },
    text("", "empty.md"),
    text(`${long}多`),
    text(long, "1"),
    text(long, "2"),
    text(long, "3"),
    text("红茶 也好喝。"),
  ];
  const { accepted, rejected, ...job } = (await library.ask(ingest, { body: { items } })).body;
  expect(accepted.map(({ title }) => title)).toEqual(["tea.md", "1", "2", "红茶 也好喝。"]);
  expect(rejected.map(({ reason }) => reason)).toEqual([
    "This endpoint accepts text only. Upload recordings and images in the app.",
    "Missing text content",
    "Exceeds the 40,000-character limit per item",
    "Exceeds the total character limit for this upload",
  ]);
  await library.jobEnd(job);

  // The first job has ended, so the record is read and the same text now counts as a duplicate.
  const again = await library.ask(ingest, { body: { items: items.slice(0, 1) } });
  expect(again.body).toMatchObject({
    accepted: [],
    duplicates: [{ sourceId: accepted[0]!.sourceId }],
  });
});

test("a text that is sent twice at the same moment is stored and read once", async () => {
  // Three texts at the limit per item, 120,000 characters together, are just within the total.
  const items = ["茶", "水", "酒"].map((word) => text(word.repeat(40_000)));
  const answers = await Promise.all(
    [1, 2, 3, 4].map(() => library.ask(ingest, { body: { items } })),
  );
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200, 200]);
  for (const { body } of answers) {
    expect(await library.jobEnd(body)).toMatchObject({ stage: "done", errorMessage: null });
  }
  const store = getStoreProvider().open("local");
  const runs = store.sources.list().map(({ sourceId }) => store.runs.listRunsBySource(sourceId));
  // The array must match in length too: three records, each with exactly one run, though four
  // requests brought every text.
  expect(runs).toMatchObject(items.map(() => [{ status: "done" }]));
});

test("a record that waits or failed is read again, one that is done is not", async () => {
  // Without an engine the text is stored and its job ends, but the record is left waiting for
  // resume.
  useEngine(null);
  const items = [text("绿茶 好喝。")];
  const { accepted, ...job } = (await library.ask(ingest, { body: { items } })).body;
  const { sourceId } = accepted[0]!;
  await library.jobEnd(job);

  useEngine(scriptedEngine());
  const resumed = (await library.ask(resume)).body;
  expect(resumed.accepted).toMatchObject([{ sourceId }]);
  await library.jobEnd(resumed);
  expect(await library.ask(retry, { params: { sourceId } })).toMatchObject({
    status: 409,
    body: { code: "source_already_done", details: { extractStatus: "done" } },
  });

  const { runs, sources } = getStoreProvider().open("local");
  const { runId } = runs.latestRun(sourceId)!;
  // Set by hand, so that a record that was read counts as failed and may be retried.
  runs.updateRun(runId, { status: "failed" });
  // An unknown id is rejected on its own, and the repeated one must be accepted once.
  const sourceIds = ["gone", sourceId, sourceId];
  const retried = (await library.ask(retryMany, { body: { sourceIds } })).body;
  expect(retried).toMatchObject({
    accepted: [{ sourceId }],
    rejected: [{ filename: "gone", reason: "Record not found" }],
  });
  await library.jobEnd(retried);
  // The retry finished the same run and didn't add another.
  expect(runs.getRun(runId)).toMatchObject({ status: "done" });
  // A single capture: the id sent twice left one note, and resume left none.
  expect(sources.listCaptures(sourceId)).toMatchObject([{ note: "重试:重新整理" }]);
  expect(await library.ask(retry, { params: { sourceId: "gone" } })).toMatchObject({ status: 404 });

  // With nothing waiting, resume still starts a job, which says so in its status text.
  const idle = (await library.ask(resume)).body;
  expect(await library.jobEnd(idle)).toMatchObject({
    statusText: "No records waiting to be organized",
  });
});
