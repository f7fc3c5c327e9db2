// The sidebar with very many chats and records, and a switch between two large libraries, in the real
// program.
// Run: npm run bench -- sidebar [chunks of each library]
import { cpSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type { ProfileList } from "#api";
import { createSqliteStore, openDb } from "#store";
import { userOf } from "#test/sample/user";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { addRecord, generateLibrary } from "./helpers/generate-library.ts";
import { watchPage } from "./helpers/page-work.ts";

const CHATS = 1000;
const RECORDS = 2000;

function fill(data: string): void {
  mkdirSync(data, { recursive: true });
  const path = join(data, "kestrilon.db");
  const store = createSqliteStore("local", path, openDb(path));
  const library = generateLibrary(store, Number(process.argv[2] ?? 200_000));
  while (library.sourceIds.length < RECORDS) store.transaction(() => addRecord(store, library, 1));
  store.close();
}

const vendor = await StandInVendor.start();
const program = new TestProgram(vendor, { hasModel: false });
const dataOf = (profileId: string) => join(program.userData, "profiles", profileId, "data");
try {
  fill(dataOf("default"));
  cpSync(dataOf("default"), dataOf("second"), { recursive: true });
  const page = await program.start();
  const { harness } = await userOf(page);
  for (let n = 0; n < CHATS; n++) {
    const cwd = join(program.home, `project ${n % 40}`);
    mkdirSync(cwd, { recursive: true });
    await harness.rpc("session/create", { provider: "kestrilon", title: `Chat ${n}`, cwd });
  }
  // The graph would draw beside what is measured.
  await page.evaluate(`location.hash = "#/workspace?agent=new"`);
  await page.reload();
  const measure = await watchPage(page);
  const search = page.getByRole("searchbox");
  const height = () =>
    page.evaluate<number>(
      `Math.max(...[...document.querySelectorAll("aside div")].map((box) => box.scrollHeight))`,
    );

  /** Scrolls to the list's end until no more rows come, and tells its height in pixels. */
  async function loadAll(): Promise<number> {
    for (let before = -1; before < (before = await height());) {
      await page.evaluate(
        `for (const box of document.querySelectorAll("aside *")) box.scrollTop = 1e9`,
      );
      await page.waitForTimeout(700);
    }
    return height();
  }

  for (const side of ["Work", "Records"]) {
    await page.getByRole("tab", { name: side }).click();
    await page.locator("aside li").first().waitFor();
    const pixels = await loadAll();
    await measure(`${side}, a list of ${pixels} px: 12 s of polls`, () =>
      page.waitForTimeout(12_000),
    );
    await search.focus();
    await measure(`${side}: four keys in the search field (50 ms at once)`, () =>
      page.keyboard.type("Chat", { delay: 30 }),
    );
    await search.fill("");
  }

  const { profiles } = await page.evaluate<ProfileList>("kestrilon.profiles.list()");
  // The first closing of a library that has grown tenfold, as these have, gathers SQLite's statistics
  // (PRAGMA optimize): about a second for a gigabyte. The last two switches are the everyday ones.
  for (const { id } of [...profiles, ...profiles].toReversed()) {
    await measure(`a switch to "${id}" (1,000 ms)`, () =>
      page.evaluate(`kestrilon.profiles.switch("${id}")`),
    );
    await page.waitForTimeout(2000);
  }
} finally {
  await program.remove();
  await vendor.close();
}
