/*
 * Tests the record routes by sending requests through a served library. Records, runs and chunks
 * that need exact fields are written straight into the store that the routes read, while
 * `uploadNotes` takes the whole way through upload, commit and job. The library is served anew
 * before each test and disposed after it; the exact totals and counts expected here rest on that.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { ingestRoutes, sourceRoutes, type QueryOf } from "#api";
import { setEngineResolver } from "#engine";
import { getStoreProvider, type RunRecord, type SourceRecord, type SqliteStoreImpl } from "#store";
import { sampleChunk, sampleRun, sampleSource } from "#test/samples/records";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";

let library: Awaited<ReturnType<typeof serveLibrary>>;
let store: SqliteStoreImpl;

beforeEach(async () => {
  useEngine(null);
  library = await serveLibrary();
  // Opened once the library is served; what the helpers below write here is what the routes then
  // answer.
  store = getStoreProvider().open("local");
});
afterEach(async () => {
  setEngineResolver(null);
  await library[Symbol.asyncDispose]();
});

/**
 * Returns the body alone, whatever the status, so a refused request shows as a body with a `code`.
 */
const list = async (query: QueryOf<typeof sourceRoutes.list> = {}) =>
  (await library.ask(sourceRoutes.list, { query })).body;

/**
 * Waits for the end of the job, so the records are processed when the ids come back. Tests that
 * take only the first id rely on the accepted files keeping the order of `texts`.
 */
async function uploadNotes(texts: Record<string, string>): Promise<string[]> {
  const form = new FormData();
  for (const [name, text] of Object.entries(texts)) form.append("files", new File([text], name));
  const { uploadId } = (await library.ask(ingestRoutes.upload, { body: form })).body;
  const job = (await library.ask(ingestRoutes.commit, { params: { uploadId } })).body;
  await library.jobEnd(job);
  return job.accepted.map(({ sourceId }) => sourceId);
}

/**
 * Inserts the record without an upload or a job, so it has no run unless `addRun` gives it one.
 */
function addRecord(fields: Partial<SourceRecord>): SourceRecord {
  const source = sampleSource(fields);
  store.sources.insert(source);
  return source;
}

function addRun(sourceId: string, fields: Partial<RunRecord>): RunRecord {
  const run = sampleRun(sourceId, fields);
  store.runs.insertRun(run);
  return run;
}

test("records are listed page by page, each once, also while new ones arrive", async () => {
  // The 120 records share twelve times: n 0 to 9 get offset 0, n 110 to 119 get offset 11. Time
  // alone can't order the records within such a group.
  store.transaction(() => {
    for (let n = 0; n < 120; n++) {
      // Ten at a time came within one millisecond.
      const at = Date.UTC(2026, 0, 1) + Math.floor(n / 10);
      addRecord({ capturedAt: new Date(at).toISOString() });
    }
  });
  // Taken before the late upload, so the late record is not among the ids that the pages must
  // show.
  const sourceIds = store.admin.exportIds().sourceIds;

  const first = await list();
  await uploadNotes({ "late.txt": "Late" });
  const second = await list({ before: first.nextCursor! });
  const third = await list({ before: second.nextCursor! });
  const pages = [first, second, third];
  // Without a limit a page holds 50, so 120 records give 50, 50 and 20. The late record raises the
  // total to 121 but must not shift the pages that follow the first cursor.
  expect(pages.map(({ items }) => items.length)).toEqual([50, 50, 20]);
  expect(pages.map(({ total }) => total)).toEqual([120, 121, 121]);
  expect(third.nextCursor).toBeNull();
  const listed = pages.flatMap(({ items }) => items.map(({ sourceId }) => sourceId));
  // Comparing the whole sorted list fails on a record that is missing as well as on one listed
  // twice. It relies on `exportIds` giving the ids in sorted order.
  expect(listed.toSorted()).toEqual(sourceIds);
});

test("a record's page shows its steps, its text and its tags", async () => {
  // Set before the upload, because the set-up leaves the engine at null and the extracted asset
  // expected below comes from the engine's answers.
  useEngine(scriptedEngine());
  const [sourceId = ""] = await uploadNotes({ "tea.md": "# Tea\n\nGreen tea is good." });
  const { body } = await library.ask(sourceRoutes.detail, { params: { sourceId } });
  expect(body).toMatchObject({
    extractStatus: "done",
    hasOriginal: true,
    tags: ["Tea"],
    assets: [{ name: "Green", nodeKind: "fact" }],
    body: [{ content: "# Tea\n\nGreen tea is good.", redacted: false }],
    bodyTotal: 1,
  });
  expect(body.steps.map(({ label, value, status }) => [label, value, status])).toEqual([
    ["Segments", "1 segment", "done"],
    ["Extraction", "1 knowledge · 0 insights", "done"],
    ["Dictionary", "No terms to clarify in this record", "done"],
    ["Done", "Saved to memory", "done"],
  ]);
});

test("records are found by their tag, renamed by the user and never confused", async () => {
  const [sourceId = ""] = await uploadNotes({ "tea.md": "Green", "water.md": "Blue" });
  const rename = (body: { title?: string; tags?: string[] }) =>
    library.ask(sourceRoutes.rename, { params: { sourceId }, body });
  // Tags are trimmed and empty ones dropped, so these three become "drinks" and "tea".
  await rename({ title: "Sencha", tags: [" drinks ", "", "tea"] });
  expect(await list({ tag: "drinks" })).toMatchObject({
    items: [{ sourceId, title: "Sencha", tags: ["drinks", "tea"] }],
    total: 1,
  });
  // A tag is matched with its exact case; an unknown one gives an empty list, not an error.
  expect(await list({ tag: "Drinks" })).toEqual({ items: [], nextCursor: null, total: 0 });
  // A blank title takes the user's title away, and the record is called "tea" again, after its
  // file. An empty tag list removes the tags.
  await rename({ title: "  ", tags: [] });
  expect((await list({ q: "green" })).items).toMatchObject([{ title: "tea", tags: [] }]);

  // This is valid base64url around valid JSON, but the array has one value, while a cursor is made
  // from a time and an id. Decoding has to check the content too.
  const before = `v1:${Buffer.from('["one"]').toString("base64url")}`;
  expect(await list({ before })).toMatchObject({ code: "bad_request" });
  const params = { sourceId: "gone" };
  const gone = { status: 404, body: { error: "Record not found: gone" } };
  expect(await library.ask(sourceRoutes.detail, { params })).toMatchObject(gone);
});

test("a long text is read in pages; a chunk of an earlier text is no part of it", async () => {
  // The record is at content version 2, and so are its 100 chunks; the old chunk keeps the version
  // of the sample.
  const { sourceId } = addRecord({ chunkCount: 100, contentVersion: 2 });
  const old = sampleChunk({ sourceId, content: "old" });
  const chunks = Array.from({ length: 100 }, (_, ordinal) =>
    sampleChunk({ sourceId, ordinal, contentVersion: 2, content: `${ordinal}` }),
  );
  store.chunks.insertMany([old, ...chunks]);
  const read = async (query: QueryOf<typeof sourceRoutes.body>) =>
    (await library.ask(sourceRoutes.body, { params: { sourceId }, query })).body;

  // The second page ends with ordinal 99 and is full, so it still names a cursor although nothing
  // follows. Only the read after 99 comes back empty, with a null cursor.
  const first = await read({});
  const second = await read({ after: Number(first.nextCursor) });
  expect([first.nextCursor, second.nextCursor]).toEqual(["49", "99"]);
  expect([...first.items, ...second.items].map(({ content }) => content)).toEqual(
    chunks.map(({ content }) => content),
  );
  expect(await read({ after: 99 })).toEqual({ items: [], nextCursor: null });
  expect(await read({ chunkId: chunks[7]!.chunkId })).toMatchObject({ items: [{ content: "7" }] });
  // Asking for the old chunk by its id must not get round the version check either.
  expect(await read({ chunkId: old.chunkId })).toMatchObject({ code: "not_found" });
});

test("the window is told how far records are read", async () => {
  const reading = addRecord({ generatedTitle: "Reading" });
  const { runId } = addRun(reading.sourceId, { status: "running" });
  // A staged window counts as done just like a published one, hence 2 of 3 below.
  for (const [idx, status] of (["published", "staged", "pending"] as const).entries()) {
    store.runs.upsertWindow({
      runId,
      idx,
      status,
      chunkIds: [],
      staged: null,
      error: null,
      publishedAt: null,
    });
  }
  // The record's stats and its run disagree, which shows where each route looks: status answers
  // null for the error and its kind, and activity answers the values stored with the record.
  const failed = addRecord({ pipelineStats: { lastError: "No answer", failKind: "quality" } });
  addRun(failed.sourceId, { status: "failed", failKind: "odd" });
  // This record has no run; its extraction time is enough to count as done, and the missing count
  // of memories is read as 0.
  const done = addRecord({
    pipelineStats: { extractedAt: "2026-03-01T08:00:00.000Z", knowledge: 2 },
  });
  // With neither a run nor an extraction time, a record counts as interrupted.
  const cut = addRecord({});

  // `done` is asked for twice but answered once, at its first place; the unknown id lands in
  // `missing`.
  const sourceIds = [done, reading, failed, done].map(({ sourceId }) => sourceId);
  const { body } = await library.ask(sourceRoutes.status, {
    body: { sourceIds: [...sourceIds, "gone"] },
  });
  expect(body).toMatchObject({
    items: [
      { extractStatus: "done", tally: { knowledge: 2, memories: 0 }, windows: null },
      { extractStatus: "running", tally: null, windows: { done: 2, total: 3 } },
      { extractStatus: "failed", lastError: null, failKind: null },
    ],
    missing: ["gone"],
  });
  // The activity list also shows the error that is stored with the record itself.
  const activity = (await library.ask(sourceRoutes.activity)).body;
  // The four records are each counted once. The finished one is counted but not listed, which
  // leaves three pending.
  expect(activity.counts).toEqual({ running: 1, waiting: 0, failed: 1, interrupted: 1, done: 1 });
  expect(activity.pending).toHaveLength(3);
  expect(activity.pending).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ title: "Reading", extractStatus: "running" }),
      expect.objectContaining({ lastError: "No answer", failKind: "quality" }),
      expect.objectContaining({ sourceId: cut.sourceId, extractStatus: "interrupted" }),
    ]),
  );
});
