import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openTestStore } from "#test/samples/store";

/** Enough for the thread to be asked, too little for a commit to fold the log in itself. */
const LONG_LOG_BYTES = 20 * 2 ** 20;

function libraryWithLongLog() {
  const folder = mkdtempSync(join(tmpdir(), "log-"));
  const path = join(folder, "library.db");
  const store = openTestStore(path);
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const write = (text: string) =>
    store.transaction(() => store.settings.set("profile", text.repeat(LONG_LOG_BYTES)));
  write("a");
  return { path, store, write };
}

test("a long log reaches the library file in the background, not within the commit", async () => {
  const { path } = libraryWithLongLog();
  expect(statSync(path).size).toBeLessThan(LONG_LOG_BYTES);
  await expect.poll(() => statSync(path).size, { timeout: 20_000 }).toBeGreaterThan(LONG_LOG_BYTES);
});

test("compacting and closing have the file to themselves, also while its log is folded in", async () => {
  const { path, store, write } = libraryWithLongLog();
  const isFolded = () => statSync(path).size > LONG_LOG_BYTES;
  await expect.poll(isFolded, { timeout: 20_000 }).toBe(true);
  write("b");
  store.admin.compactAfterWipe();
  write("c");
  store.close();
  // The last connection to close takes the log away.
  expect(existsSync(`${path}-wal`)).toBe(false);
});
