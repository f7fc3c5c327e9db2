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
const devTools = await page.context().newCDPSession(page);
// From one frame to the next, by the clock.
await page.addInitScript(`
  const frames = [];
  let last = 0;
  requestAnimationFrame(function frame(now) {
    if (last) frames.push(now - last);
    last = now;
    requestAnimationFrame(frame);
  });
  window.takeFrames = () => frames.splice(0);
`);

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  args: { name?: string };
  /** Microseconds that the processor spent on it, whatever else the computer does. */
  tdur?: number;
}

/** What the page's thread did meanwhile: its longest piece of work, and the longest frame. */
async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const events: TraceEvent[] = [];
  const collect = ({ value }: { value: object[] }) => events.push(...(value as TraceEvent[]));
  devTools.on("Tracing.dataCollected", collect);
  const traceConfig = { includedCategories: ["toplevel"] };
  await devTools.send("Tracing.start", { transferMode: "ReportEvents", traceConfig });
  await work();
  const frames = await page.evaluate<number[]>("takeFrames()");
  const complete = new Promise((resolve) => devTools.once("Tracing.tracingComplete", resolve));
  await devTools.send("Tracing.end");
  await complete;
  devTools.off("Tracing.dataCollected", collect);

  const main = events.find(({ args }) => args.name === "CrRendererMain");
  const tasks = events
    .filter(({ pid, tid }) => pid === main?.pid && tid === main.tid)
    .map(({ tdur = 0 }) => tdur / 1000);
  const slow = frames.filter((frame) => frame > 50).length;
  console.log(
    `${what}: at most ${Math.max(...tasks).toFixed(0)} ms of work at once; ${frames.length} frames, ${slow} above 50 ms`,
  );
}

const say = (id: string, times: number) =>
  page.evaluate(`chat.say("${id}", (sampleAnswer + "\\n\\n").repeat(${times}), ${perSecond})`);

await measure(`opened with ${items} items`, async () => {
  await page.goto(`${server.resolvedUrls!.local[0]}chat.html?locale=en&items=${items}`);
  await page.waitForSelector("section");
  await page.waitForTimeout(2000);
});
await measure(`an answer at ${perSecond} pieces a second`, () => say("growing", 2));
await measure("scrolled up through older turns", async () => {
  await page.mouse.move(700, 400);
  for (let turn = 0; turn < 200; turn++) {
    await page.mouse.wheel(0, -400);
    await page.waitForTimeout(16);
  }
});
const drawn = await page.locator("section").count();
await measure(`another answer with ${drawn} turns drawn`, () => say("growing-2", 1));

await browser.close();
await server.close();
rmSync(folder, { recursive: true });
