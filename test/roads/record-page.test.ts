import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { routes } from "#api";
import { readingModel, stageOf, windowOf } from "../reading-model.ts";
import { userOf, type User } from "../sample/user.ts";
import { StandInVendor, type VendorRequest } from "../stand-in-vendor.ts";
import { TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
let user: User;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  program = new TestProgram(vendor);
  page = await program.start();
  user = await userOf(page);
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
});

async function feed(filename: string, content: string) {
  const items = [{ mediaType: "document", ingestVia: "paste", filename, content } as const];
  const { jobId, accepted } = (await user.ask(routes.ingest.ingest, { body: { items } })).body;
  return { jobId, sourceId: accepted[0]!.sourceId };
}

async function feedAndRead(filename: string, content: string): Promise<string> {
  const fed = await feed(filename, content);
  await user.jobEnd(fed);
  return fed.sourceId;
}

const open = (sourceId: string) =>
  page.evaluate(`location.hash = "#/workspace?source=${sourceId}"`);
const record = () => page.getByRole("article");
const button = (name: string | RegExp) => record().getByRole("button", { name, exact: true });
const says = (text: string | RegExp) => page.getByRole("main").getByText(text).waitFor();
const step = (label: string, status: string) =>
  record().locator(`li[data-status=${status}]`, { hasText: label }).waitFor();

/** Answers the requests whose address holds `part` with `answer`, until the returned function is called. */
async function intercept(part: string, answer: string): Promise<() => Promise<void>> {
  await page.evaluate(`{
    const { fetch } = window;
    const isOver = new Promise((over) => (window.passOn = over));
    isOver.then(() => (window.fetch = fetch));
    window.fetch = (url, request) => (String(url).includes("${part}") ? ${answer} : fetch(url, request));
  }`);
  return () => page.evaluate("passOn()");
}
const holdBack = (part: string) => intercept(part, "isOver.then(() => fetch(url, request))");

const isBasalt = (request: VendorRequest) => windowOf(request).includes("Basalt is");

test("a reading is cancelled and resumed where it stopped, and ends with summary and links", async () => {
  const parts = ["Granite", "Basalt"].map((name) => `${name} ${"is a stone. ".repeat(800)}`);
  vendor.otherwise = (request) =>
    isBasalt(request) ? new Promise(() => {}) : readingModel(request);
  const { sourceId } = await feed(
    "stones.txt",
    parts.map((part) => `# Part\n\n${part}`).join("\n\n"),
  );
  await open(sourceId);
  await says("Processing · 50%");
  await step("Extract", "running");
  await says("Cleaned with Local · Reader");
  await button(/^Cancel processing/).click();
  await says("Processing cancelled · 1/2 parts processed · Can be resumed");

  const refusal = `Promise.resolve(Response.json({ error: "Not now" }, { status: 409 }))`;
  const passOn = await intercept("/recover", refusal);
  await button(/^Resume processing/).click();
  await says("Not now");
  await passOn();

  vendor.otherwise = readingModel;
  const before = vendor.requests.length;
  await button(/^Resume processing/).click();
  await step("Extract", "done");
  await says("一份完整的摘要。");
  const read = vendor.requests.slice(before).filter((request) => stageOf(request) === "read");
  expect(read.map(isBasalt)).toEqual([true]);

  await button("Basalt").click();
  await page.waitForURL(/node=node_/);
});

test("tags are added, renamed and deleted, and a reload shows the same", async () => {
  await open(await feedAndRead("tea.md", "# tea\n\n# cups\n\nSencha is green."));
  await button("Edit tags").click();
  const field = record().getByRole("textbox", { name: "Add tag" });
  const keys = await page.context().newCDPSession(page);
  await keys.send("Input.imeSetComposition", { text: "cha", selectionStart: 3, selectionEnd: 3 });
  const enter = { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 } as const;
  await keys.send("Input.dispatchKeyEvent", enter);
  await keys.send("Input.insertText", { text: "茶" });
  await field.press("Enter");
  await button("Delete 茶").waitFor();
  await field.fill("tea");
  await field.press("Enter");
  await says("This tag already exists");
  await field.fill("");
  await record().getByRole("textbox", { name: "Edit tags tea" }).fill("leaves");
  await button("Delete cups").click();
  await button("Done").click();
  await button("Edit tags").and(page.locator(":focus")).waitFor();

  await page.reload();
  await button("Edit tags").waitFor();
  const tags = await record().getByText(/^#/).allTextContents();
  expect(tags.toSorted()).toEqual(["#leaves", "#茶"]);
});

test("a heavy deletion shows what goes with it first, and leaves another open record alone", async () => {
  const doomed = await feedAndRead("moss.md", "Moss is soft.");
  const other = await feedAndRead("fern.md", "Ferns are old.");
  await open(doomed);
  await button("Moss").click();
  const card = page.getByRole("region", { name: "Moss" });
  await card.waitFor();
  const cardAddress = page.url();
  await open(doomed);
  await button("Delete").click();
  const dialog = page.getByRole("dialog");
  const confirm = dialog.getByRole("button", { name: "Delete" });
  const showPreview = await holdBack("/preview-deletion");
  await dialog.getByRole("radio", { name: /all organized structure/ }).check();
  expect(await confirm.isDisabled()).toBe(true);
  await showPreview();
  await dialog.getByRole("list", { name: "Assets" }).getByText("Moss").waitFor();

  const finishDeleting = await holdBack("/sources/delete");
  await confirm.click();
  await open(other);
  await button("Ferns").waitFor();
  await finishDeleting();
  await says("Record deleted, along with 1 asset and 0 memories");
  expect(page.url()).toContain(other);

  await button("Delete").click();
  await confirm.click();
  await record().waitFor({ state: "detached" });
  await open(doomed);
  await says("This record no longer exists");

  // Nor does "back" bring up the card that was open before.
  const refusal = page.waitForResponse((response) => response.status() === 404);
  await page.evaluate(`location.href = ${JSON.stringify(cardAddress)}`);
  await refusal;
  await card.waitFor({ state: "detached" });
});

test("without the server the page says so, and the cover goes with the next answer", async () => {
  const sourceId = await feedAndRead("sand.md", "Sand is dry.");
  const reconnect = await intercept("/api/", `Promise.reject(new TypeError("Failed to fetch"))`);
  await open(sourceId);
  await says("Failed to load record");
  await says("Connection hiccup");
  await reconnect();
  await page.getByRole("main").getByRole("button", { name: "Retry" }).last().click();
  await button("Sand").waitFor();
  expect(await page.getByText("Connection hiccup").count()).toBe(0);
});
