import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { graphRoutes, ingestRoutes, sourceRoutes } from "#api";
import { setEngineResolver } from "#engine";
import { getStoreProvider, openDatabase } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { readWindow } from "#test/reading-model";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";

const FORM = "multipart/form-data; boundary=b";
const FILE = 'Content-Disposition: form-data; name="files"; filename="a%22b.txt"';

function dataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-damage-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test.each([
  ["a form that stalls the parser", FORM, "--b\r\nX: y\r\n--b--\r\nZ\r\n--b--\r\n", 400, ""],
  ["a form that breaks off", FORM, `--b\r\n${FILE}\r\n\r\nSome te`, 400, ""],
  ["what is no form", "application/json", "{}", 400, ""],
  ["an escaped file name", FORM, `--b\r\n${FILE}\r\n\r\nSome text\r\n--b--\r\n`, 200, 'a\\"b'],
])("an upload of %s is answered", async (_, type, body, status, holds) => {
  await using library = await serveLibrary();
  const headers = { authorization: `Bearer ${library.server.token}`, "content-type": type };
  const answer = await library.fetch("/api/upload", { method: "POST", headers, body });
  expect(answer.status).toBe(status);
  expect(await answer.text()).toContain(holds);
  expect(readdirSync(join(library.folder, "arrivals"))).toEqual([]);
});

test("opening a library removes what an exit has left of uploads and originals", async () => {
  const dataDir = dataFolder();
  const blobs = join(dataDir, "blobs");
  mkdirSync(blobs);
  const kept = ["abc.pdf", "abc.pdf.thumb.jpg", "def.tmp"];
  for (const name of [...kept, "abc.pdf.0a1b2c3d.tmp"]) writeFileSync(join(blobs, name), "");
  mkdirSync(join(dataDir, "arrivals", "upload-1"), { recursive: true });
  await using _ = await serveLibrary({ dataDir });
  await expect.poll(() => readdirSync(blobs).toSorted()).toEqual(kept);
  await expect.poll(() => readdirSync(join(dataDir, "arrivals"))).toEqual([]);
});

test("a library file that is cut short is named", async () => {
  const dataDir = dataFolder();
  const path = join(dataDir, "kestrilon.db");
  openTestStore(path).close();
  truncateSync(path, 10_000);
  await using library = await serveLibrary({ dataDir });
  const { body } = await library.ask(sourceRoutes.list);
  expect(body).toMatchObject({ code: "file_damaged", error: expect.stringContaining(path) });
});

test.each([
  ["here", sourceRoutes.list],
  ["in a thread", graphRoutes.overview],
])(
  "a library file with a damaged page in its middle is named, also when it is read %s",
  async (_, route) => {
    const dataDir = dataFolder();
    const path = join(dataDir, "kestrilon.db");
    const damaged = openTestStore(path);
    remember(damaged, { name: "Tea", assetClass: "knowledge", kind: "claim" });
    damaged.close();
    const db = openDatabase(path);
    const pages = db
      .prepare("SELECT rootpage FROM sqlite_schema WHERE name IN ('sources', 'graph_nodes')")
      .values();
    const [[size]] = db.prepare("PRAGMA page_size").values() as [[number]];
    db.close();
    const bytes = readFileSync(path);
    for (const [page] of pages) bytes.fill(7, (Number(page) - 1) * size, Number(page) * size);
    writeFileSync(path, bytes);
    await using library = await serveLibrary({ dataDir });
    const { body } = await library.ask(route);
    expect(body).toMatchObject({ code: "file_damaged", error: expect.stringContaining(path) });
  },
);

test("a record whose end can't be stored fails once the disk has room, and can be retried", async () => {
  await using library = await serveLibrary();
  const store = getStoreProvider().open("local");
  const read = vi.fn<typeof readWindow>(readWindow).mockImplementationOnce((text) => {
    vi.spyOn(store, "transaction").mockImplementation(() => {
      throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
    });
    return readWindow(text);
  });
  useEngine(scriptedEngine(read));
  onTestFinished(() => setEngineResolver(null));
  const ingest = (content: string) =>
    library.ask(ingestRoutes.ingest, {
      body: { items: [{ mediaType: "document", ingestVia: "paste", content }] },
    });
  const { body: job } = await ingest("Tea is green.");
  expect((await library.jobEnd(job)).stage).toBe("failed");
  expect((await library.ask(sourceRoutes.list)).body.items).toMatchObject([
    { extractStatus: "failed" },
  ]);
  expect((await ingest("Coffee is black.")).body.error).toContain("The disk is full");

  vi.restoreAllMocks();
  const params = { sourceId: job.accepted[0]!.sourceId };
  const retry = async () => (await library.ask(ingestRoutes.retry, { params })).body.jobId;
  const jobId = await vi.waitUntil(retry, 50_000);
  expect((await library.jobEnd({ jobId })).stage).toBe("done");
});
