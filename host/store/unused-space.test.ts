import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { reloadConfig } from "#configuration";
import { SqliteStoreProvider } from "./provider.ts";
import { sampleChunk, sampleSource } from "./sample-records.ts";
import { openTestDatabase } from "./testing.ts";
import { clearUnusedSpace } from "./unused-space.ts";

test("after a deletion, closing the library removes copies of moved rows and nothing else", async () => {
  const folder = mkdtempSync(join(tmpdir(), "unused-space-"));
  const path = join(folder, "library.db");
  reloadConfig({ KESTRILON_LOCAL_MODE: "1", KESTRILON_DB_PATH: path });
  const provider = new SqliteStoreProvider();
  const holdsWord = () => readFileSync(path).includes("quokka");
  try {
    let store = provider.open("local");
    store.transaction(() => {
      // Written in such an order that pages are split all the time.
      const order = Array.from({ length: 4000 }, (_, i) => (i * 1499) % 4000);
      for (const i of order) store.settings.set(`${i}`, i % 2 ? i : "quokka".padEnd(i % 90, "x"));
      for (const i of order) if (i % 2 === 0) store.settings.delete(`${i}`);
    });
    const kept = store.settings.all();
    expect(Object.keys(kept)).toHaveLength(2000);
    provider.closeAll();
    expect(holdsWord()).toBe(true);

    store = provider.open("local");
    store.sources.insert(sampleSource({ sourceId: "s" }));
    store.chunks.insertMany([sampleChunk({ sourceId: "s" })]);
    store.admin.deleteSources(["s"], "cascade");
    store.erasure.begin();
    await store.erasure.settled();
    clearUnusedSpace(path);
    expect(holdsWord(), "an open library is left alone").toBe(true);
    provider.closeAll();
    expect(holdsWord()).toBe(false);

    expect(provider.open("local").settings.all()).toEqual(kept);
    provider.closeAll();
    const db = openTestDatabase(path);
    expect(db.prepare("PRAGMA integrity_check").values()).toEqual([["ok"]]);
    db.close();
  } finally {
    provider.closeAll();
    reloadConfig();
    rmSync(folder, { recursive: true });
  }
});
