/*
 * Runs erasures and looks for the deleted word in the raw bytes of the library, since a search
 * stops finding it long before the bytes are gone. The files come from libraryFile, and a using
 * declaration closes the store and removes the folder even when a test fails. Some tests go
 * through the store's own Erasure; others open a second connection to the same file, to spy on its
 * log, make it read-only or walk through eraseDeleted by hand. The last test uses a database in
 * memory and reads the blocks of the index instead.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { eraseDeleted, Erasure, LOG_WAIT_MS } from "./erasure.ts";
import { sampleChunk, sampleSource } from "#test/samples/records";
import { openTestDatabase, openTestStore } from "#test/samples/store";
import { openSnapshot } from "../snapshot.ts";
import { createSqliteStore, type SqliteStoreImpl } from "../store.ts";

// With spy the real timers still run and are merely recorded, so the pauses made in erasure.ts can
// be read from pause here.
vi.mock("node:timers/promises", { spy: true });

/** A library in a file, of which one record says "quokka" and many don't. */
function libraryFile() {
  const folder = mkdtempSync(join(tmpdir(), "erasure-"));
  const path = join(folder, "library.db");
  const store = openTestStore(path);
  const add = (sourceId: string, word: string) => {
    store.sources.insert(sampleSource({ sourceId }));
    // The number ties a word to one paragraph of a record: quokka7 occurs in one chunk, koala7 in
    // two, those of a and z.
    const text = (ordinal: number) => `${word}${ordinal} 在第${ordinal}段 `.repeat(20);
    store.chunks.insertMany(
      Array.from({ length: 50 }, (_, ordinal) =>
        sampleChunk({
          chunkId: `${sourceId}:${ordinal}`,
          sourceId,
          ordinal,
          content: text(ordinal),
        }),
      ),
    );
  };
  for (const sourceId of ["a", "secret", "z"])
    add(sourceId, sourceId === "secret" ? "quokka" : "koala");
  return {
    path,
    store,
    // A deleted word can linger in the main file, in the log or in both. Reading fails if the log
    // file is missing, so some connection must still be open.
    holdsWord: () => [path, `${path}-wal`].some((file) => readFileSync(file).includes("quokka")),
    [Symbol.dispose]: () => {
      store.close();
      rmSync(folder, { recursive: true });
    },
  };
}

/**
 * The limit lies above the two hits that are expected at most, so a surplus hit would show.
 */
const found = (store: SqliteStoreImpl, word: string) =>
  store.search.chunks([word], { limit: 5 }).items.length;

test("words of a deleted record can't be found at once, and leave file and log in the background", async () => {
  using file = libraryFile();
  const { store } = file;
  store.admin.deleteSources(["secret"], "cascade");
  expect([found(store, "quokka7"), found(store, "koala7")]).toEqual([0, 2]);
  expect(file.holdsWord()).toBe(true);
  expect(store.erasure.begin()).toBe(true);
  await store.erasure.settled();
  expect(file.holdsWord()).toBe(false);
  expect(found(store, "koala7")).toBe(2);
});

test("a library that was closed meanwhile goes on when it opens again", async () => {
  using file = libraryFile();
  file.store.admin.deleteSources(["secret"], "cascade");
  file.store.erasure.begin();
  // The erasure is still in its first rest of 50 ms, so no row has been deleted yet. Its request
  // stays in the meta table, where the reopened library finds it.
  file.store.close();
  await file.store.erasure.settled();
  // Only the main file is read, as SQLite normally removes the log when the last connection
  // closes.
  expect(readFileSync(file.path).includes("quokka")).toBe(true);

  const reopened = openTestStore(file.path);
  reopened.erasure.begin();
  await reopened.erasure.settled();
  expect(file.holdsWord()).toBe(false);
  reopened.close();
});

test("a library that is about to close gives the erasure its time once, and not again at once", async () => {
  using file = libraryFile();
  const { admin, erasure } = file.store;
  admin.deleteSources(["secret"], "cascade");
  // With no time given, this returns while the work is still under way, and its abort signal makes
  // hurry return at once despite the unlimited time. The second finish meets the same work and
  // waits for it.
  await erasure.finish(0);
  erasure.hurry(Infinity);
  expect(file.holdsWord()).toBe(true);
  await erasure.finish(60_000);
  expect(file.holdsWord()).toBe(false);
});

test("before a closing, no time is lost on a log that the thread has not folded in yet", async () => {
  using file = libraryFile();
  const db = openTestDatabase(file.path);
  // As if pages were still missing from the file: emptyLog then asks for its wait of 200 ms 10
  // times, 2 seconds in all. Under finish each of these becomes a pause of 0.
  vi.spyOn(db.log, "foldSoon").mockReturnValue(true);
  file.store.admin.deleteSources(["secret"], "cascade");
  vi.mocked(pause).mockClear();
  await new Erasure(db).finish(60_000);
  expect(vi.mocked(pause).mock.calls.map(([milliseconds]) => milliseconds)).not.toContain(
    LOG_WAIT_MS,
  );
  db.close();
  expect(file.holdsWord()).toBe(false);
});

test("the log is emptied once nobody reads an earlier state, and nobody waits for that", () => {
  using file = libraryFile();
  const snapshot = openSnapshot(file.store);
  expect(found(snapshot, "quokka7")).toBe(1);
  file.store.admin.deleteSources(["secret"], "cascade");

  const db = openTestDatabase(file.path);
  db.log.end();
  const steps = eraseDeleted(db);
  // A step that waited for the reader would outlast the test.
  db.exec("PRAGMA busy_timeout = 90000");
  let step = steps.next();
  // Steps that did work yield undefined, so the loop stops at the first one that yields a time to
  // wait.
  while (!step.done && !step.value) step = steps.next();
  expect(step.value).toBe(LOG_WAIT_MS);
  expect(file.holdsWord()).toBe(true);
  snapshot.close();
  // Spreading takes up the generator where the loop left it and runs it to its end.
  expect([...steps]).not.toContain(LOG_WAIT_MS);
  db.close();
  expect(file.holdsWord()).toBe(false);
});

test("it lets the thread fold a long log in before it writes more", async () => {
  using file = libraryFile();
  const db = openTestDatabase(file.path);
  const catchUp = vi.spyOn(db.log, "catchUp");
  file.store.admin.deleteSources(["secret"], "cascade");
  const erasure = new Erasure(db);
  erasure.begin();
  await erasure.settled();
  // Before each step.
  expect(catchUp.mock.calls.length).toBeGreaterThan(2);
  db.close();
  expect(file.holdsWord()).toBe(false);
});

test("an erasure that fails says so, and is made up for by the next", async () => {
  using file = libraryFile();
  file.store.admin.deleteSources(["secret"], "cascade");
  const db = openTestDatabase(file.path);
  const erasure = new Erasure(db);
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Reading still works, so the request is found; the DELETE that begin tries next then fails. No
  // work is kept in that case, which lets the next begin start afresh.
  db.exec("PRAGMA query_only = ON");
  expect(erasure.begin()).toBe(false);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
  db.exec("PRAGMA query_only = OFF");
  expect(erasure.begin()).toBe(true);
  await erasure.settled();
  db.close();
  expect(file.holdsWord()).toBe(false);
});

test("rows that go without a request are deleted, and no index is rewritten for them", () => {
  using file = libraryFile();
  file.store.chunks.dropFts("secret:7");
  const db = openTestDatabase(file.path);
  // One yield for having found work and one after the single transaction; without a request no
  // merging follows. Of 3 times 50 rows, 149 remain.
  expect([...eraseDeleted(db)]).toHaveLength(2);
  expect(db.prepare("SELECT count(*) AS n FROM source_chunks_fts").get()).toEqual({ n: 149 });
  db.close();
});

// Two sizes, because a small merged index can keep its marks until dropLastMarks rebuilds it,
// while a larger one can lose them through merging alone.
test.each([200, 5000])(
  "records of %i words that go one by one leave no marks in the index",
  (words) => {
    const db = openTestDatabase();
    const store = createSqliteStore("local", ":memory:", db);
    const add = (sourceId: string, count: number) => {
      store.sources.insert(sampleSource({ sourceId }));
      const content = Array.from({ length: count }, (_, at) => `${at}${sourceId}`).join(" ");
      store.chunks.insertMany([sampleChunk({ sourceId, content })]);
    };
    const marked = db.prepare(
      "SELECT 1 FROM source_chunks_fts_data WHERE instr(block, CAST(? AS BLOB))",
    );
    const sourceIds = Array.from({ length: 10 }, (_, at) => `quokka${at}`);
    for (const sourceId of sourceIds) add(sourceId, words);
    // Each record goes while the later ones are still indexed, and is looked for directly
    // afterwards, so marks that a later deletion would clear still count. The filter can do this
    // because hurry works without awaiting.
    const left = sourceIds.filter((sourceId) => {
      store.admin.deleteSources([sourceId], "cascade");
      store.erasure.hurry(Infinity);
      return marked.get(sourceId) !== null;
    });
    expect(left).toEqual([]);
    expect(marked.get("quokka")).toBeNull();
  },
);
