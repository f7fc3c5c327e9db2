// How long an export takes from the press to the written file, beside its route alone, and how long
// the window stands still meanwhile. Run: node bench/export.ts [chunks]
import { mkdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { ServerInfo } from "#api";
import { createSqliteStore, openDb } from "#store";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { generateLibrary } from "./generate-library.ts";

await using vendor = await StandInVendor.start();
const program = new TestProgram(vendor, { env: { STAND_IN_PLATFORM: "linux" } });
const file = join(program.home, "export");
program.lend("zenity", `echo ${file}`);

const folder = join(program.userData, "profiles", "default", "data");
mkdirSync(folder, { recursive: true });
const path = join(folder, "kestrilon.db");
const store = createSqliteStore("local", path, openDb(path));
generateLibrary(store, Number(process.argv[2] ?? 100_000));
store.close();

async function print(name: string, work: () => Promise<unknown>): Promise<void> {
  const times: number[] = [];
  for (let run = 0; run < 5; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  console.log(
    `${name.padEnd(24)} ${times
      .toSorted((a, b) => a - b)[2]!
      .toFixed(0)
      .padStart(6)} ms`,
  );
}

try {
  const page = await program.start();
  const { origin, token } = await page.evaluate<ServerInfo>("kestrilon.getServerInfo()");
  const ask = async (route: string) =>
    (await fetch(origin + route, { headers: { authorization: `Bearer ${token}` } })).arrayBuffer();
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Export data" }).click();
  await print("the counts", () => ask("/api/export/counts"));
  await print("the route alone", () => ask("/api/export?scopes=memory,knowledge,cognition,source"));

  await page.evaluate(`{
    window.longestTask = 0;
    new PerformanceObserver((tasks) => {
      longestTask = Math.max(longestTask, ...tasks.getEntries().map((task) => task.duration));
    }).observe({ type: "longtask" });
  }`);
  const exportOnce = `new Promise((resolve) => {
    const button = document.querySelector("[aria-label=Export]");
    new MutationObserver(() => button.disabled || resolve()).observe(button, { attributes: true });
    button.click();
  })`;
  for (const format of ["JSON", "Markdown"]) {
    await page.getByRole("radio", { name: format }).click();
    await print(`the file as ${format}`, () => page.evaluate(exportOnce));
    console.log(`  ${(statSync(file).size / 2 ** 20).toFixed(1)} MB`);
  }
  console.log(
    `the window's longest task above 50 ms: ${await page.evaluate<number>("longestTask")} ms`,
  );
} finally {
  await program.remove();
}
