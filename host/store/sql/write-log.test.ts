import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openTestStore } from "#test/samples/store";

const MEGABYTES = 2 ** 20;

function libraryWithLongLog() {
  const folder = mkdtempSync(join(tmpdir(), "log-"));
  const path = join(folder, "library.db");
  const store = openTestStore(path);
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const write = (text: string) =>
    store.transaction(() => store.settings.set("long", text.repeat(8 * MEGABYTES)));
  write("a");
  return { path, store, write };
}

test("a long log reaches the library file in the background, not within the commit", async () => {
  const { path } = libraryWithLongLog();
  expect(statSync(path).size).toBeLessThan(8 * MEGABYTES);
  await expect.poll(() => statSync(path).size, { timeout: 20_000 }).toBeGreaterThan(8 * MEGABYTES);
});

test("compacting and closing have the file to themselves, also while its log is folded in", async () => {
  const { path, store, write } = libraryWithLongLog();
  const isFolded = () => statSync(path).size > 8 * MEGABYTES;
  await expect.poll(isFolded, { timeout: 20_000 }).toBe(true);
  write("b");
  store.admin.compactAfterWipe();
  write("c");
  store.close();
  // The last connection to close takes the log away.
  expect(existsSync(`${path}-wal`)).toBe(false);
});
