import { afterEach, beforeEach, expect, test } from "vitest";
import { ingestRoutes, sourceRoutes, type QueryOf } from "#api";
import { setEngineResolver } from "#engine";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";

let library: Awaited<ReturnType<typeof serveLibrary>>;

beforeEach(async () => {
  useEngine(null);
  library = await serveLibrary();
});
afterEach(async () => {
  setEngineResolver(null);
  await library[Symbol.asyncDispose]();
});

const list = async (query: QueryOf<typeof sourceRoutes.list> = {}) =>
  (await library.ask(sourceRoutes.list, { query })).body;

async function uploadNotes(texts: Record<string, string>): Promise<string[]> {
  const form = new FormData();
  for (const [name, text] of Object.entries(texts)) form.append("files", new File([text], name));
  const { uploadId } = (await library.ask(ingestRoutes.upload, { body: form })).body;
  const job = (await library.ask(ingestRoutes.commit, { params: { uploadId } })).body;
  await library.jobEnd(job);
  return job.accepted.map(({ sourceId }) => sourceId);
}

test("records are listed page by page, each once, also while new ones arrive", async () => {
  const notes = Array.from({ length: 120 }, (_, n) => [`note ${n}.txt`, `Text ${n}`]);
  const sourceIds = await uploadNotes(Object.fromEntries(notes));

  const first = await list();
  await uploadNotes({ "late.txt": "Late" });
  const second = await list({ before: first.nextCursor! });
  const third = await list({ before: second.nextCursor! });
  const pages = [first, second, third];
  expect(pages.map(({ items }) => items.length)).toEqual([50, 50, 20]);
  expect(pages.map(({ total }) => total)).toEqual([120, 121, 121]);
  expect(third.nextCursor).toBeNull();
  const listed = pages.flatMap(({ items }) => items.map(({ sourceId }) => sourceId));
  expect(listed.toSorted()).toEqual(sourceIds.toSorted());
});

test("a record's page shows its steps, its text and its tags", async () => {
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
