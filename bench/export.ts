// How long an export takes from the press to the written file, beside its route alone, and how long the
// window stands still meanwhile.
// Run: npm run bench -- export [chunks] [library file, generated when it is missing]
import { copyFileSync, existsSync, mkdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ServerInfo } from "#api";
import { createSqliteStore, openDb } from "#store";
import { drivePage } from "#test/browser";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { generateLibrary } from "./helpers/generate-library.ts";

/**
 * Times the export of a library in the running program at three depths: the counts, the bare
 * route, and the press of the button until it is enabled again. The library must lie in the
 * profile before the program starts. The page runs the last part on its own and keeps the promise
 * of its results in `window.measured`, where a second connection collects them.
 */
const RUNS = 5;

await using vendor = await StandInVendor.start();
const program = new TestProgram(vendor, { env: { STAND_IN_PLATFORM: "linux" } });
const file = join(program.home, "export");
const asked = join(program.home, "asked");
// The lent command is a shell script: it adds one newline to `asked` and then prints the path to
// export to, so the size of `asked` counts the calls.
program.lend("zenity", `echo >> ${asked}; echo ${file}`);

const folder = join(program.userData, "profiles", "default", "data");
mkdirSync(folder, { recursive: true });
/**
 * A library file named on the command line stays after the run, so the next run can skip
 * generating it.
 */
const kept = process.argv[3] ?? join(program.home, "library.db");
if (!existsSync(kept)) {
  const store = createSqliteStore("local", kept, openDb(kept));
  generateLibrary(store, Number(process.argv[2] ?? 100_000));
  store.close();
}
// The program works on a copy, which leaves the kept library unchanged for later runs.
copyFileSync(kept, join(folder, "kestrilon.db"));

function print(name: string, times: number[]): void {
  // Of five times this takes index 2, the third smallest. A list with one entry, such as the
  // longest task, gives that entry.
  const median = times.toSorted((a, b) => a - b)[times.length >> 1]!;
  console.log(`${name.padEnd(26)} ${median.toFixed(0).padStart(6)} ms`);
}

async function timesOf(work: () => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  // The runs follow one another, so they do not compete for the same host.
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times;
}

try {
  const page = await program.start();
  const { origin, token } = await page.evaluate<ServerInfo>("kestrilon.getServerInfo()");
  // `fetch` resolves once the headers are there; reading the body to its end makes the time cover
  // the whole answer.
  const ask = async (route: string) =>
    (await fetch(origin + route, { headers: { authorization: `Bearer ${token}` } })).arrayBuffer();
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Export data" }).click();
  print("the counts", await timesOf(() => ask("/api/export/counts")));
  print(
    "the route alone",
    await timesOf(() => ask("/api/export?scopes=memory,knowledge,cognition,source")),
  );

  // The page measures by itself: a driver that stays attached
  // copies every answer, which takes longer than the export.
  await page.evaluate(`void (window.measured = (async () => {
    await new Promise((detached) => setTimeout(detached, 1000));
    const lines = [];
    let longestTask = 0;
    new PerformanceObserver((tasks) => {
      longestTask = Math.max(longestTask, ...tasks.getEntries().map((task) => task.duration));
    }).observe({ type: "longtask" });
    const button = document.querySelector("[aria-label=Export]");
    for (const format of ["markdown", "json"]) {
      document.querySelector("[data-value=" + format + "]").click();
      const times = [];
      longestTask = 0;
      for (let run = 0; run < ${RUNS}; run++) {
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        await new Promise((written) => {
          new MutationObserver(() => button.disabled || written()).observe(button, { attributes: true });
          button.click();
        });
        times.push(performance.now() - start);
      }
      lines.push(["the file as " + format, times], ["  longest task over 50 ms", [longestTask]]);
    }
    return lines;
  })())`);
  // `void` kept the evaluation above from waiting for the measurement, so the connection closes
  // during the second that the page waits before its first run.
  await page.context().browser()!.close();
  // Two formats with RUNS presses each leave 10 bytes in `asked`. The check for existence comes
  // first, because `statSync` throws on a missing file.
  while (!existsSync(asked) || statSync(asked).size < 2 * RUNS) await wait(100);
  await wait(1000);
  const again = await drivePage(join(program.userData, "browser"));
  // `evaluate` awaits the promise, so results that are not complete yet are waited for.
  for (const [name, times] of await again.evaluate<[string, number[]][]>("measured"))
    print(name, times);
  // JSON is the second format and both write to the same path, so the file now holds JSON.
  console.log(`the JSON file has ${(statSync(file).size / 2 ** 20).toFixed(1)} MB`);
} finally {
  await program.remove();
}
