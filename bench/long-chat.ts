// How smoothly a long chat takes a growing answer, and older turns while the user scrolls up, in a
// real browser. Run: node bench/long-chat.ts [items] [pieces of text a second]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { testBrowser } from "#test/browser";

const [items = "5000", perSecond = "50"] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));
const root = join(import.meta.dirname, "../window");
const configFile = join(root, "vite.config.ts");
const output = { outDir: folder, rollupOptions: { input: join(root, "chat.html") } };
await build({ root, configFile, logLevel: "error", build: output });
const server = await preview({ root, configFile, logLevel: "error", build: { outDir: folder } });

const browser = await chromium.launch({ executablePath: testBrowser(), args: ["--no-sandbox"] });
const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
// Each frame's length from one to the next, and how long the page's own work held the thread.
await page.addInitScript(`
  const frames = [], tasks = [];
  let last = 0;
  requestAnimationFrame(function frame(now) {
    if (last) frames.push(now - last);
    last = now;
    requestAnimationFrame(frame);
  });
  new PerformanceObserver((list) => tasks.push(...list.getEntries().map((task) => task.duration)))
    .observe({ type: "longtask", buffered: true });
  window.measured = () => ({ frames: frames.splice(0), tasks: tasks.splice(0) });
`);

const longest = (values: number[]) => Math.max(0, ...values).toFixed(0);

async function report(what: string): Promise<void> {
  const { frames, tasks } = await page.evaluate<{ frames: number[]; tasks: number[] }>(
    "measured()",
  );
  const slow = frames.filter((frame) => frame > 50).length;
  console.log(
    `${what}: ${frames.length} frames, longest ${longest(frames)} ms, ${slow} above 50 ms; longest task ${longest(tasks)} ms`,
  );
}

await page.goto(`${server.resolvedUrls!.local[0]}chat.html?locale=en&items=${items}`);
await page.waitForSelector("section");
await page.waitForTimeout(2000);
await report(`opened with ${items} items`);

await page.evaluate(`chat.say("growing", (sampleAnswer + "\\n\\n").repeat(5), ${perSecond})`);
await report(`an answer at ${perSecond} pieces a second`);

await page.mouse.move(700, 400);
for (let turn = 0; turn < 200; turn++) {
  await page.mouse.wheel(0, -400);
  await page.waitForTimeout(16);
}
const drawn = await page.evaluate(`document.querySelectorAll("section").length`);
await report(`scrolled up to ${String(drawn)} turns`);
await page.evaluate(`chat.say("growing-2", (sampleAnswer + "\\n\\n").repeat(2), ${perSecond})`);
await report("another answer with all these drawn");

await browser.close();
await server.close();
rmSync(folder, { recursive: true });
