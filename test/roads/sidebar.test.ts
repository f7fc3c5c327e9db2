import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { readingModel } from "../reading-model.ts";
import { fail, silence, StandInVendor } from "../stand-in-vendor.ts";
import { chatsOf, dropText, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = "Noted.";
  program = new TestProgram(vendor);
  page = await program.start();
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
});

const sidebar = () => page.getByRole("complementary");
const row = (title: string) => sidebar().getByRole("listitem").filter({ hasText: title });
const field = () => page.getByRole("textbox", { name: /Ask anything|note|Say something/ });
const button = (name: string) => page.getByRole("button", { name, exact: true });
const address = () => new URL(page.url()).hash;

async function onRow(title: string, action: string): Promise<void> {
  await row(title).hover();
  await row(title).getByRole("button", { name: action, exact: true }).click();
}

async function chatIn(folder: string, title: string, prompt = title) {
  const chats = await chatsOf(page);
  const cwd = join(program.home, folder);
  mkdirSync(cwd, { recursive: true });
  const { sessionId } = await chats.rpc("session/create", { provider: "kestrilon", cwd, title });
  await chats.rpc("run/start", { sessionId, prompt });
  await row(title).waitFor();
}

test("in an empty library a dropped file brings the composer; what failed is read again from the list", async () => {
  await page.getByText("No memories yet").waitFor();
  await field().waitFor({ state: "hidden" });
  vendor.otherwise = fail(400);
  await dropText(page, "Lighthouse.md", "# Trip\n\nLighthouses were built of granite.");
  await button("Save to memory").click();
  await field().press("Enter");
  await page.getByRole("region", { name: "Cleanup" }).waitFor();
  await page.getByRole("tab", { name: "Records" }).click();
  await sidebar().getByText("1 to process").waitFor();
  vendor.otherwise = readingModel;
  await sidebar().getByRole("button", { name: "Retry all" }).click();
  await sidebar().getByText("Done").waitFor();
  expect(await sidebar().getByText("to process").count()).toBe(0);
  vendor.otherwise = "Noted.";
  await page.getByRole("tab", { name: "Work" }).click();
});

test("one search finds chats by their words and, on the other side, records", async () => {
  await chatIn("boats", "Harbours", "Which granite is the hardest?");
  await chatIn("tea", "Green tea");
  await page.getByRole("searchbox").pressSequentially("granite");
  await row("Green tea").waitFor({ state: "detached" });
  expect(await row("Harbours").count()).toBe(1);
  await page.getByRole("tab", { name: "Records" }).click();
  await sidebar().getByText("Done").waitFor();
  await page.getByRole("searchbox").fill("marble");
  await sidebar().getByText("No matching records").waitFor();
  await page.getByRole("searchbox").fill("");
});

test("back and forward return to what was shown", async () => {
  await sidebar().getByText("Done").click();
  await page.getByRole("tab", { name: "Work" }).click();
  await row("Harbours").click();
  const chat = address();
  await page.getByRole("tab", { name: "Relations" }).click();
  await page.getByText("Which granite").waitFor({ state: "detached" });
  await page.goBack();
  await page.getByText("Which granite").waitFor();
  expect(address()).toBe(chat);
  await page.goBack();
  expect(address()).toContain("source=");
  await page.goForward();
  await page.reload();
  await page.getByText("Which granite").waitFor();
  await button("Settings").click();
  const settings = page.getByRole("heading", { name: "Overview" });
  await settings.waitFor();
  await page.goBack();
  await settings.waitFor({ state: "detached" });
  await page.goForward();
});

test("an archived chat leaves the list and takes no message, and is restored from the archive", async () => {
  await field().fill("A draft");
  await onRow("Harbours", "Archive chat");
  await row("Harbours").waitFor({ state: "detached" });
  await field().press("Enter");
  await page.getByRole("status").getByText("Restore this chat before sending again.").waitFor();
  expect(await field().inputValue()).toBe("A draft");
  await button("Archived").click();
  await onRow("Harbours", "Restore chat");
  await button("Back to chats").click();
  await row("Harbours").waitFor();
});

test("deleting a running chat leaves the one that was opened meanwhile", async () => {
  vendor.answer(silence);
  await chatIn("tea", "Endless");
  await row("Endless").click();
  await onRow("Endless", "Delete");
  await page.evaluate(`{
    const { fetch } = window;
    const released = new Promise((release) => (window.release = release));
    window.fetch = (url, request) =>
      fetch(url, request).then((answer) => String(request?.body).includes("session/delete") ? released.then(() => answer) : answer);
  }`);
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await row("Harbours").click();
  await page.evaluate("release()");
  await page.getByText("Session deleted").waitFor();
  expect(await page.getByText("Which granite").isVisible()).toBe(true);
  await page.goBack();
  await page.getByText("This chat no longer exists").waitFor();
  await page.goForward();
});

test("a button that shows only in its row has the keyboard again after its question", async () => {
  await page.mouse.move(700, 400);
  await row("Harbours").getByRole("button").first().focus();
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("dialog", { name: "Rename" }).waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => page.evaluate("document.activeElement.ariaLabel")).toBe("Rename");
});

test("groups, their names and order, and the pane's width outlast a restart", async () => {
  const head = (name: string) =>
    sidebar().getByRole("button", { name: new RegExp(`^${name} \\d`) });
  const onGroup = async (name: string, action: string) => {
    await head(name).hover();
    await head(name).locator("..").getByRole("button", { name: action }).click();
  };
  await onGroup("tea", "Remove group");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await row("Green tea").waitFor({ state: "detached" });
  await chatIn("tea", "Black tea");
  await row("Green tea").waitFor();
  await onGroup("boats", "Rename");
  await page.getByRole("dialog").getByRole("textbox").fill("Sailing");
  await page.keyboard.press("Enter");
  await head("Sailing").click();
  await head("Sailing").dragTo(head("tea"), { targetPosition: { x: 40, y: 3 } });

  const openPane = () =>
    page.evaluate(`location.hash = "#/workspace?view=nowhere&file=source:none"`);
  await openPane();
  const divider = page.getByRole("separator");
  await divider.hover();
  await page.mouse.down();
  await page.mouse.move(330, 400);
  await page.mouse.up();
  expect((await divider.boundingBox())?.x).toBe(316 + 420);

  await program.stop();
  page = await program.start();
  await openPane();
  await head("Sailing").waitFor();
  const heads = await sidebar().locator("[aria-expanded]").allTextContents();
  expect(heads.slice(0, 2)).toEqual([
    expect.stringMatching(/^Sailing/),
    expect.stringMatching(/^tea/),
  ]);
  expect(await row("Harbours").count()).toBe(0);
  expect((await page.getByRole("separator").boundingBox())?.x).toBe(316 + 420);
  expect(await page.getByRole("tab", { name: "Mind", selected: true }).count()).toBe(1);

  await button("Toggle sidebar").press("Enter");
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Enter");
  await expect.poll(address).toContain("agent=new");
});
