// How long the program's first content and its whole first screen take to stand there, beside a page
// with one word in the same browser; and the memory of the idle host.
// Run: npm run bench -- first-content [data folder] [rounds]
import { execFileSync, spawn } from "node:child_process";
import { createServer } from "node:http";
import { cpSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { provideBrowser } from "#platform";
import { drivePage } from "#test/browser";
import { markGuided } from "#test/start";
import { buildHost } from "../scripts/build.mjs";

const [library, rounds = "7"] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));

// The installed browser with a debugging port, over which the script can read the page beside the host.
const program = join(folder, "browser");
writeFileSync(
  program,
  `#!/bin/sh\nexec "${provideBrowser(() => {})}" --remote-debugging-port=0 "$@"\n`,
  { mode: 0o755 },
);

interface Painted {
  /** The first text or picture. */
  first: number;
  /** The first one after the screen with sidebar and composer was drawn. */
  screen: number;
}

/**
 * After this time the host has loaded all that it will by itself, and freed the memory that
 * starting and drawing took.
 */
const IDLE_MS = 160_000;

/** From the start of a program to what its page has painted. */
async function firstContent(
  command: string,
  args: string[],
  browserFolder: string,
  beforeEnd?: (pid: number, page: Page) => Promise<void>,
): Promise<Painted> {
  rmSync(join(browserFolder, "DevToolsActivePort"), { force: true });
  const begin = Date.now();
  const child = spawn(command, args, {
    stdio: "ignore",
    env: {
      ...process.env,
      KESTRILON_BROWSER: program,
      KESTRILON_LOCAL_MODE: "1",
      NODE_COMPILE_CACHE: "node_modules/.cache/node", // As `npm start` does.
      MALLOC_TRIM_THRESHOLD_: String(2 ** 24),
    },
  });
  while (!existsSync(join(browserFolder, "DevToolsActivePort"))) await wait(20);
  await wait(1500); // Asking earlier would slow the page down.
  const page = await drivePage(browserFolder);
  await page.waitForURL(/^http/);
  await page.locator("textarea, :text('word')").first().waitFor({ state: "attached" });
  await wait(300);
  const painted = await page.evaluate<Painted>(`new Promise((done) =>
    new PerformanceObserver((list) => {
      const first = performance.getEntriesByName("first-contentful-paint")[0];
      const drawn = performance.getEntriesByName("first screen")[0]?.startTime ?? 0;
      const screen = list.getEntries().find((entry) => entry.startTime >= drawn);
      if (screen) done({
        first: performance.timeOrigin + first.startTime,
        screen: performance.timeOrigin + screen.startTime,
      });
    }).observe({ type: "largest-contentful-paint", buffered: true }))`);
  await beforeEnd?.(child.pid!, page);
  child.kill("SIGTERM");
  await new Promise((ended) => child.once("exit", ended));
  return { first: painted.first - begin, screen: painted.screen - begin };
}

await buildHost();
const server = createServer((_, response) => response.end("<!doctype html>word"));
await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
const wordPage = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const plain = join(folder, "plain");
const data = join(folder, "data");
if (library) cpSync(library, data, { recursive: true });
markGuided(data);

async function printIdleMemory(pid: number, page: Page): Promise<void> {
  // A stage in sight keeps the host at work: an empty chat covers it.
  await page.evaluate(`location.hash = "#/workspace?agent=new"`);
  await wait(IDLE_MS);
  const kilobytes = Number(execFileSync("ps", ["-o", "rss=", "-p", String(pid)]));
  console.log(`the idle host takes ${(kilobytes / 1024).toFixed(0)} MB (at most 150)`);
}

const times = { word: [] as number[], program: [] as number[], screen: [] as number[] };
for (let round = 0; round <= Number(rounds); round++) {
  const word = await firstContent(
    program,
    [
      `--user-data-dir=${plain}`,
      "--no-sandbox",
      "--no-first-run",
      "--window-size=1440,900",
      ...(process.env["DISPLAY"] ? [`--app=${wordPage}`] : ["--headless=new", wordPage]),
    ],
    plain,
  );
  const own = await firstContent(
    process.execPath,
    ["dist/host/main.js", "--user-data-dir", data],
    join(data, "browser"),
    round === Number(rounds) ? printIdleMemory : undefined,
  );
  // The first round fills the caches of the system.
  if (round > 0) {
    times.word.push(word.first);
    times.program.push(own.first);
    times.screen.push(own.screen);
  }
}
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
const word = median(times.word);
const told = (values: number[]) =>
  `${median(values).toFixed(0)} ms (${(median(values) / word).toFixed(2)} times)`;
console.log(
  `one word ${word.toFixed(0)} ms; Kestrilon's frame ${told(times.program)}, its first screen ${told(times.screen)}; at most 1.8 times`,
);
server.close();
rmSync(folder, { recursive: true });
