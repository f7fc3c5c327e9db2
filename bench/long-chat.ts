// How smoothly a long chat takes a growing answer, and older turns while the user scrolls up, in a real
// browser.
// Run: npm run bench -- long-chat [items] [pieces of text a second]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { testBrowser } from "#test/browser";
import { watchPage } from "./helpers/page-work.ts";

/**
 * Builds the chat page into a temporary folder, serves it and drives it in a browser, measuring
 * each step on the same open page. The steps build on each other: the last answer grows in a chat
 * that already holds the earlier turns and whatever the scrolling has drawn. Both arguments stay
 * strings, as they are merely put into a URL and the page's code.
 */
const [items = "5000", perSecond = "50"] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));
const root = join(import.meta.dirname, "../window");
const configFile = join(root, "vite.config.ts");
const output = { outDir: folder, rollupOptions: { input: join(root, "chat.html") } };
await build({ root, configFile, logLevel: "error", build: output });
const server = await preview({ root, configFile, logLevel: "error", build: { outDir: folder } });

const browser = await chromium.launch({ executablePath: testBrowser(), args: ["--no-sandbox"] });
const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
const measure = await watchPage(page);

/**
 * The backslashes are doubled so that the page receives the escape \n; a real line break inside
 * its quoted string would be a syntax error. The names chat and sampleAnswer are the page's own
 * globals.
 */
const say = (id: string, times: number) =>
  page.evaluate(`chat.say("${id}", (sampleAnswer + "\\n\\n").repeat(${times}), ${perSecond})`);

await measure(`opened with ${items} items`, async () => {
  await page.goto(`${server.resolvedUrls!.local[0]}chat.html?locale=en&items=${items}`);
  await page.waitForSelector("section");
  await page.waitForTimeout(2000);
});
await measure(`an answer at ${perSecond} pieces a second`, () => say("growing", 2));
await measure("a turn with 100 edits and 30 recalls, and its answer", async () => {
  await page.evaluate(`(async () => {
    chat.run({ status: "running" });
    for (const item of heavyTurn) {
      chat.item(item);
      await new Promise(requestAnimationFrame);
    }
  })()`);
  await say("after-work", 1);
});
await measure("scrolled up through older turns", async () => {
  // Wheel events go to whatever is under the pointer. The loop then scrolls by up to 200 × 400 =
  // 80,000 pixels.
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
