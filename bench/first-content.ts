// How long the program's first content and its whole first screen take to stand there, beside a page
// with one word in the same browser. Run: node bench/first-content.ts [data folder] [rounds]
import { spawn } from "node:child_process";
import { createServer } from "node:http";
import { cpSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { provideBrowser } from "#platform";
import { drivePage } from "#test/browser";
import { markGuided } from "#test/start";

const [library, rounds = "7"] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));

// The installed browser, which the script can ask beside the host.
const program = join(folder, "browser");
writeFileSync(
  program,
  `#!/bin/sh\nexec "${provideBrowser(() => {})}" --remote-debugging-port=0 "$@"\n`,
  { mode: 0o755 },
);

interface Painted {
  /** The first text or picture. */
  first: number;
  /** The largest one. */
  largest: number;
}

/** From the start of a program to what its page has painted. */
async function firstContent(
  command: string,
  args: string[],
  browserFolder: string,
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
      const largest = list.getEntries().at(-1);
      done({
        first: performance.timeOrigin + first.startTime,
        largest: performance.timeOrigin + largest.startTime,
      });
    }).observe({ type: "largest-contentful-paint", buffered: true }))`);
  child.kill("SIGTERM");
  await new Promise((ended) => child.once("exit", ended));
  return { first: painted.first - begin, largest: painted.largest - begin };
}

const server = createServer((_, response) => response.end("<!doctype html>word"));
await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
const wordPage = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const plain = join(folder, "plain");
const data = join(folder, "data");
if (library) cpSync(library, data, { recursive: true });
markGuided(data);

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
    ["host/main.ts", "--user-data-dir", data],
    join(data, "browser"),
  );
  // The first round fills the caches of the system.
  if (round > 0) {
    times.word.push(word.first);
    times.program.push(own.first);
    times.screen.push(own.largest);
  }
}
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
const word = median(times.word);
const told = (values: number[]) =>
  `${median(values).toFixed(0)} ms (${(median(values) / word).toFixed(2)} times)`;
console.log(
  `one word ${word.toFixed(0)} ms; Kestrilon's frame ${told(times.program)}, its first screen ${told(times.screen)}`,
);
server.close();
rmSync(folder, { recursive: true });
