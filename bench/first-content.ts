// How long the program's first content takes to stand on the screen, beside a page with one word in
// the same browser. Run: node bench/first-content.ts [data folder] [rounds]
import { spawn } from "node:child_process";
import { createServer } from "node:http";
import { cpSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { provideBrowser } from "#platform";
import { drivePage } from "#test/browser";

const [library, rounds = "7"] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));

// The installed browser, which the script can ask beside the host.
const program = join(folder, "browser");
writeFileSync(
  program,
  `#!/bin/sh\nexec "${provideBrowser(() => {})}" --remote-debugging-port=0 "$@"\n`,
  { mode: 0o755 },
);

/** From the start of a program to the first text or picture that its page has painted. */
async function firstContent(
  command: string,
  args: string[],
  browserFolder: string,
): Promise<number> {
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
  const painted = await page.evaluate<number>(`new Promise((done) =>
    new PerformanceObserver((list) => {
      const paint = list.getEntriesByName("first-contentful-paint")[0];
      if (paint) done(performance.timeOrigin + paint.startTime);
    }).observe({ type: "paint", buffered: true }))`);
  child.kill("SIGTERM");
  await new Promise((ended) => child.once("exit", ended));
  return painted - begin;
}

const server = createServer((_, response) => response.end("<!doctype html>word"));
await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
const wordPage = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const plain = join(folder, "plain");
const data = join(folder, "data");
if (library) cpSync(library, data, { recursive: true });

const times: Record<"word" | "program", number[]> = { word: [], program: [] };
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
    times.word.push(word);
    times.program.push(own);
  }
}
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
const [word, own] = [median(times.word), median(times.program)];
console.log(
  `one word ${word.toFixed(0)} ms, Kestrilon ${own.toFixed(0)} ms: ${(own / word).toFixed(2)} times`,
);
server.close();
rmSync(folder, { recursive: true });
