import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceFile } from "#configuration";
import { drivePage, testBrowser } from "./browser.ts";
import { readingModel } from "./reading-model.ts";
import { StandInVendor } from "./stand-in-vendor.ts";

const userData = mkdtempSync(join(tmpdir(), "kestrilon-program-"));
const browserFolder = join(userData, "browser");

function run(): { ended: Promise<number | null>; stop: () => Promise<number | null> } {
  const child = spawn(process.execPath, ["scripts/start.mjs", "--user-data-dir", userData], {
    env: { ...process.env, KESTRILON_BROWSER: testBrowser(), DISPLAY: "", LANG: "en_US.UTF-8" },
    stdio: ["ignore", "ignore", "inherit"],
  });
  const ended = new Promise<number | null>((resolve) => child.once("exit", resolve));
  return {
    ended,
    stop() {
      child.kill("SIGINT");
      return ended;
    },
  };
}

/** Starts the program and takes hold of its page. */
async function start(): Promise<{ page: Page; stop: () => Promise<number | null> }> {
  const port = join(browserFolder, "DevToolsActivePort");
  rmSync(port, { force: true });
  const { stop } = run();
  onTestFinished(async () => {
    await stop();
  });
  await vi.waitUntil(() => existsSync(port), { timeout: 60_000 });
  const page = await drivePage(browserFolder);
  await page.locator("#records").waitFor();
  return { page, stop };
}

async function drop(page: Page, name: string, text: string): Promise<void> {
  const dataTransfer = await page.evaluateHandle(`{
    const files = new DataTransfer();
    files.items.add(new File([${JSON.stringify(text)}], ${JSON.stringify(name)}));
    files;
  }`);
  await page.getByText("Drop files to add them").dispatchEvent("drop", { dataTransfer });
}

test("a dropped file is read into memories and is there after a restart", async () => {
  await using vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  const endpoint = {
    id: "custom-local1",
    name: "Local",
    baseUrl: vendor.baseUrl,
    models: [{ id: "reader", name: "Reader" }],
  };
  replaceFile(
    join(userData, "harness", "prefs.json"),
    JSON.stringify({ defaultModel: "custom-local1/reader", endpoints: [endpoint] }),
  );
  onTestFinished(() => rmSync(userData, { recursive: true }));

  const first = await start();
  await first.page.getByText("No records yet").waitFor();
  await drop(first.page, "Lighthouse.md", "# Trip\n\nLighthouses were built of granite.");
  await first.page.getByText("Done").waitFor();

  // A second start hands over to the first.
  expect(await run().ended).toBe(0);
  await first.page.getByText("繁體中文").click();
  await first.page.getByText("已完成").waitFor();
  expect(await first.stop()).toBe(0);

  const second = await start();
  await second.page.getByText("已完成").waitFor();
  expect(await second.page.locator("html").getAttribute("lang")).toBe("zh-Hant");
  expect(await second.stop()).toBe(0);
}, 120_000);
