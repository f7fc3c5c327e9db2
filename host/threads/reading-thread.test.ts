import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi, expect, onTestFinished, test } from "vitest";
import { withLocale } from "#requests";
import { openDatabase } from "#store";
import type { questions } from "#test/samples/questions-worker";
import { openTestStore } from "#test/samples/store";
import { ReadingThread } from "#threads";

const script = new URL("../../test/samples/questions-worker.ts", import.meta.url);
const thread = new ReadingThread<typeof questions>(script);

function libraryFile() {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-thread-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return openTestStore(join(folder, "kestrilon.db"));
}

test("one thread answers from what is committed, in the caller's language, and cannot write", async () => {
  const store = libraryFile();
  const first = await withLocale("en", () => thread.ask(store, "surroundings"));
  expect(first.locale).toBe("en");
  for (const value of ["old", "new"]) {
    store.settings.set("profile", value);
    expect(await thread.ask(store, "setting", "profile")).toBe(value);
  }
  await expect(thread.ask(store, "write")).rejects.toThrow("readonly");
  expect(await thread.ask(store, "surroundings")).toEqual({ ...first, locale: "zh" });
  await store.readers.end();
  store.close();
});

test("ending the readers stops a question under way and frees the file; the next question starts anew", async () => {
  const store = libraryFile();
  await thread.ask(store, "setting", "profile");
  const endless = thread.ask(store, "never").catch((error: Error) => error.message);
  await store.readers.end();
  expect(await endless).toBe("reading_thread_stopped");

  expect(await thread.ask(store, "setting", "profile")).toBeNull();
  await store.readers.end();
  store.close();
  // Only possible while no other connection has the file open.
  const db = openDatabase(store.path);
  db.exec("PRAGMA journal_mode = DELETE");
  db.close();
  await expect(thread.ask(store, "setting", "profile")).rejects.toThrow("reading_thread_stopped");
});

test("a thread that is left alone ends, and the next question starts another", async () => {
  const store = libraryFile();
  const brief = new ReadingThread<typeof questions>(script, { idleMs: 60_000 });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const first = await brief.ask(store, "surroundings");
  // A question under way is never cut off.
  const second = brief.ask(store, "surroundings");
  vi.advanceTimersByTime(60_000);
  expect(await second).toEqual(first);
  vi.advanceTimersByTime(60_000);
  expect(await brief.ask(store, "surroundings")).not.toEqual(first);
  await store.readers.end();
  store.close();
});
