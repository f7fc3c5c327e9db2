import { createServer, type Server } from "node:http";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { drivePage, testBrowser } from "#test/browser";
import {
  BrowserGoneError,
  isAppUrl,
  openDeadEnd,
  openWindow,
  startBrowser,
  type AppWindow,
  type BridgeSender,
  type BrowserProcess,
  type WindowOptions,
} from "./index.ts";

const pages = { indexUrl: "http://kestrilon.localhost/index.html", devOrigin: null };
const folder = mkdtempSync(join(tmpdir(), "kestrilon-window-"));
const refused: string[] = [];
const callers: (BridgeSender | null)[] = [];
let other: Server;
let otherOrigin: string;
let browser: BrowserProcess;
let window: AppWindow;
let page: Page;

const startProgram = async (program: string, name: string) =>
  startBrowser({
    program,
    folder: join(folder, name),
    headless: true,
    deadEnd: await openDeadEnd(),
    title: "Test",
    background: "#050A16",
    width: 1440,
    height: 900,
  });

const options: WindowOptions = {
  pages,
  pageFolder: folder,
  devTools: false,
  bridge: {
    name: "host",
    members: {
      echo: { kind: "request", channel: "echo" },
      group: {
        text: { kind: "request", channel: "echo", texts: "text" },
        onNews: { kind: "push", channel: "news" },
      },
    },
    values: { platform: "test" },
    async answer(_, args, sender) {
      callers.push(sender);
      if (args[0] === "fail") throw Object.assign(new Error("no"), { code: "busy" });
      return args[0];
    },
  },
  onRefused: (address, how) => refused.push(`${how} ${address}`),
};

beforeAll(async () => {
  writeFileSync(
    join(folder, "index.html"),
    `<title>Page</title><script>globalThis.bridgeAtFirst = typeof host</script><a id="web" href="https://example.org/a">a</a>
     <a id="mail" href="mailto:someone@example.org">m</a>
     <a id="tab" target="_blank" href="https://example.org/tab">t</a>`,
  );
  // Stands for the library's server: another origin on this computer.
  other = createServer((_, response) => {
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("content-type", "text/html");
    response.end("<p>other</p>");
  });
  await new Promise<void>((listening) => other.listen(0, "127.0.0.1", listening));
  otherOrigin = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;

  browser = await startProgram(testBrowser(), "browser");
  window = await openWindow(browser, options);
  page = await drivePage(join(folder, "browser"));
  await page.waitForURL(pages.indexUrl);
});

afterAll(async () => {
  await browser.close();
  other.close();
  rmSync(folder, { recursive: true });
});

/** Runs code in the page, as the page's own script would. */
const run = (code: string) => page.evaluate(code);

test("the page's first script finds the bridge, and the web is out of reach", async () => {
  expect(await run("bridgeAtFirst")).toBe("object");
  expect(await run(`fetch("http://example.org/").catch(() => "no way")`)).toBe("no way");
});

test("requests come back with their answers and failures, news reaches its listeners", async () => {
  expect(await run(`host.echo({ text: "记忆 🙂", list: [1, null] })`)).toEqual({
    text: "记忆 🙂",
    list: [1, null],
  });
  expect(
    await run(`host.echo("fail").catch(({ name, message, code }) => [name, message, code])`),
  ).toEqual(["HostError", "no", "busy"]);
  expect(await run(`host.group.text(1).catch((error) => error.message)`)).toBe("text 需要字符串");
  expect(await run("host.platform")).toBe("test");

  await run(`globalThis.heard = []; globalThis.off = host.group.onNews((news) => heard.push(news));
    host.group.onNews((news) => heard.push("also " + news))`);
  window.push("news", "one");
  await page.waitForFunction("heard.length === 2");
  await run("off()");
  window.push("news", "two");
  await page.waitForFunction("heard.length === 3");
  expect(await run("heard")).toEqual(["one", "also one", "also two"]);
});

test("a frame inside the page has no way to the host", async () => {
  const ways = `Object.getOwnPropertyNames(globalThis).filter((name) => name.startsWith("host"))`;
  expect(await run(ways)).toContain("host");
  for (const src of [pages.indexUrl, `${otherOrigin}/frame`, "about:blank"]) {
    await run(`new Promise((done) => {
      const frame = Object.assign(document.createElement("iframe"), { onload: done, src: "${src}" });
      document.body.append(frame);
    }).then(() => {})`);
    expect(await page.frames().at(-1)!.evaluate(ways)).toEqual([]);
  }
  expect(page.frames()).toHaveLength(4);
});

test("the page reaches the servers of this computer", async () => {
  expect(
    await run(`fetch(${JSON.stringify(otherOrigin)}).then((answer) => answer.text())`),
  ).toContain("other");
});

test.each([
  ["a link", `document.querySelector("#web").click()`, "navigation https://example.org/a"],
  ["a mail link", `document.querySelector("#mail").click()`, "mailto:someone@example.org"],
  [
    "a link to a new tab",
    `document.querySelector("#tab").click()`,
    "new window https://example.org/tab",
  ],
  ["window.open", `void window.open("https://example.org/b")`, "new window https://example.org/b"],
  [
    "a file of the page's folder",
    `void (location.href = "/browser/Local State")`,
    "navigation http://kestrilon.localhost/browser/Local%20State",
  ],
  [
    "a text of its own making",
    `void (location.href = URL.createObjectURL(new Blob(["x"], { type: "text/html" })))`,
    "navigation blob:",
  ],
])("%s leaves the window on its page", async (_, code, expected) => {
  refused.length = 0;
  await run(code);
  await expect.poll(() => refused[0]).toContain(expected);
  await page.waitForURL(pages.indexUrl);
  await expect.poll(() => run(`host.echo("here")`)).toBe("here");
  expect(page.context().pages()).toHaveLength(1);
});

test("a page that crashed is shown again", async () => {
  const session = await page.context().newCDPSession(page);
  void session.send("Page.crash").catch(() => {});
  await new Promise((crashed) => page.once("crash", crashed));
  const again = await drivePage(join(folder, "browser"));
  await expect.poll(() => again.evaluate(`host.echo("back")`)).toBe("back");
});

test.each([
  ["isn't there", "/no/browser", "ENOENT"],
  // Node knows none of a browser's switches, says so and ends.
  ["ends at once", process.execPath, "bad option"],
])("a browser that %s is named with its last words", async (_, program, words) => {
  const failed = openWindow(await startProgram(program, "failed"), options);
  await expect(failed).rejects.toThrow(new RegExp(`${program}\\n.*${words}`, "s"));
});

test("a window that is closed while it opens is no browser that failed", async () => {
  const early = await startProgram(testBrowser(), "early");
  await early.answers;
  await Promise.all([
    expect(openWindow(early, options)).rejects.toThrow(BrowserGoneError),
    early.close(),
  ]);
  await expect(openWindow(early, options)).rejects.toThrow(BrowserGoneError);
});

test("every call came from the window's own frame on its page", () => {
  expect(callers.length).toBeGreaterThan(0);
  expect(callers.every((sender) => sender?.isTop && isAppUrl(sender.address, pages))).toBe(true);
});
