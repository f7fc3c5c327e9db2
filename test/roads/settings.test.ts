/*
 * Walks through the settings pages of a running program whose library is filled beforehand with
 * known numbers of memories, knowledge, insights and words. Before each test a database is
 * written, closed and then opened by the program; shell commands lent to the program play the
 * desktop's file dialog and its link opener, and leave their traces as files in the home folder.
 * The two tests are long because the steps depend on each other: the counts expected later follow
 * from what was added, skipped or erased before.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test } from "vitest";
import { SUPPORT_EMAIL, SUPPORT_MAILTO, type ExportBundle } from "#api";
import { createSqliteStore, openDb } from "#store";
import { sampleEvent, sampleNode, sampleSource } from "../samples/records.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { changeProfile, TestProgram } from "../start.ts";

/** Five memories, two pieces of knowledge, one insight, and five words of which one has no record. */
function fillLibrary(userData: string): void {
  const folder = join(userData, "profiles", "default", "data");
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "kestrilon.db");
  // Written by a store of the test's own, which must be closed before the program starts on the
  // same file.
  const store = createSqliteStore("local", path, openDb(path));
  const source = sampleSource({ originalFilename: "Call.md" });
  store.sources.insert(source);
  for (let day = 1; day <= 5; day++)
    store.memory.writeEvent(sampleEvent({ title: `Day ${day}` }), "");
  for (const name of ["Granite", "茶"])
    store.graph.writeNode(sampleNode({ assetClass: "knowledge", kind: "claim", name }), name);
  store.graph.writeNode(sampleNode({ assetClass: "cognition", kind: "preference" }), "");
  // "Loose" is the word without a record, as its `confirmedFrom` is null; the page treats it
  // differently from the other four.
  for (const term of ["QA", "QB", "PM", "Loose", "QC"])
    store.dictionary.upsert({
      term,
      candidates: [{ label: `Meaning of ${term}`, nodeId: null, reason: "" }],
      scopeDomain: "",
      targetNodeId: null,
      entryType: "abbr",
      exampleSpan: "",
      confirmedFrom: term === "Loose" ? null : source.sourceId,
      status: "pending",
      createdAt: source.capturedAt,
      updatedAt: source.capturedAt,
    });
  store.close();
}

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
beforeEach(async () => {
  vendor = await StandInVendor.start();
  // With the platform fixed, the program uses the two Linux commands lent below, whatever computer
  // the test runs on.
  program = new TestProgram(vendor, { env: { STAND_IN_PLATFORM: "linux" } });
  // Each dialog adds a line to "asked" and prints what the test has put into "answer" as the
  // chosen path.
  program.lend("zenity", "echo >> ~/asked; cat ~/answer");
  program.lend("xdg-open", `echo "$1" >> ~/opened`);
  // The files must exist from the start, as `textAt` throws on a missing one.
  for (const name of ["asked", "opened"]) writeFileSync(atHome(name), "");
  fillLibrary(program.userData);
  page = await program.start();
  await press("Settings");
});
afterEach(async () => {
  await program.remove();
  await vendor.close();
});

const atHome = (...path: string[]) => join(program.home, ...path);
const textAt = (name: string) => readFileSync(atHome(name), "utf8");
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const press = (name: string | RegExp) => button(name).click();
/** As slowly as a hand, under which the page changes meanwhile. */
const doublePress = (control: Locator) => control.dblclick({ delay: 50 });
const choose = (name: string) => page.getByRole("radio", { name }).click();
const shows = (text: string | RegExp) => page.getByText(text).first().waitFor();
/**
 * Polls, because the numbers arrive after the page does.
 */
const expectCounts = (counts: string[]) =>
  expect.poll(() => page.getByRole("definition").allTextContents()).toEqual(counts);

async function answerPrompt(text: string): Promise<void> {
  const field = page.getByRole("dialog").getByRole("textbox");
  await field.fill(text);
  await field.press("Enter");
  // The caller goes on only when the dialog has closed, so the next press can't land on the old
  // one.
  await field.waitFor({ state: "detached" });
}

async function chooseAvatar(buffer: Buffer): Promise<void> {
  // The wait is set up before the press that opens the chooser and is awaited after it; the other
  // way round, the event could be missed.
  const chooser = page.waitForEvent("filechooser");
  await press("Change avatar");
  await (await chooser).setFiles({ name: "me.png", mimeType: "image/png", buffer });
}

test("the pages lead to each other, and what the user sets is there after a restart", async () => {
  await press("Add model");
  await page.getByTitle("Back to settings").waitFor();
  await press("Manage connected models");
  await press("+ Add provider");
  await page.getByTitle("Back to model access").click();
  await page.getByTitle("Back to settings").click();
  await expectCounts(["5", "2", "1"]);

  // Counts that can't be read must not look like an empty library.
  await page.route("**/export/counts", (route) => route.abort());
  await page.reload();
  await press("Settings");
  await shows("Failed to load");
  await expectCounts(["—", "—", "—"]);
  // The block has to be lifted before "Retry", or the second attempt would fail like the first.
  await page.unrouteAll();
  await press("Retry");
  await expectCounts(["5", "2", "1"]);

  await press("Change name");
  await page.keyboard.press("Escape");
  // The first click opens the name field, and the second, 50 ms later, must not disturb it: the
  // text inserted next goes to whatever has the focus.
  await doublePress(button("Change name"));
  await page.keyboard.insertText("🦊 Mira");
  await page.keyboard.press("Enter");
  // Without a picture, the avatar shows the first character of the name. The fox takes two UTF-16
  // units, so cutting after one would show a broken sign.
  await expect.poll(() => button("Change avatar").textContent()).toBe("🦊");
  const create = { width: 300, height: 200, channels: 3, background: "teal" } as const;
  await chooseAvatar(await sharp({ create }).png().toBuffer());
  // Noted before the bad file is tried. After the restart the same picture must still be there, so
  // the refused file hasn't replaced it.
  const picture = await button("Change avatar").locator("img").getAttribute("src");
  await chooseAvatar(Buffer.from("No picture"));
  await shows("Can’t open this image");

  await press("Contact us");
  // It is shown for a moment only.
  await Promise.all([shows("Copied"), press("Copy email")]);
  await page.context().grantPermissions(["clipboard-read"]);
  expect(await page.evaluate("navigator.clipboard.readText()")).toBe(SUPPORT_EMAIL);
  await page.getByRole("link", { name: SUPPORT_EMAIL }).click();
  await expect.poll(() => textAt("opened")).toBe(`${SUPPORT_MAILTO}\n`);
  await page.getByRole("link", { name: "Privacy policy" }).click();
  await expect.poll(() => textAt("opened")).toContain("/en/privacy-policy\n");
  await press("Overview");
  await choose("Dark");
  await choose("繁體中文");
  await press("聯繫我們");
  await page.getByRole("link", { name: "服務條款" }).click();
  // The link follows the language just chosen; under English it led to "/en/".
  await expect.poll(() => textAt("opened")).toContain("/zh-hant/terms-of-service\n");

  await program.stop();
  page = await program.start();
  await press("設置");
  await shows("🦊 Mira");
  expect(await button("更換頭像").locator("img").getAttribute("src")).toBe(picture);
  expect(await page.locator("html").getAttribute("data-theme")).toBe("dark");
});

test("words are answered, the memory is exported, and then erased", async () => {
  await press("Dictionary 5 to confirm");
  // "Loose" has no record in which it could be left unmarked, so it can't be skipped.
  expect(await button("Skip, don’t mark · Loose").isDisabled()).toBe(true);
  const word = (name: string) => page.getByRole("listitem", { name });
  await shows("No confirmed entries yet");
  // A second click that hit the word moving up into QC's place would confirm one too many, and the
  // numbers below would no longer fit.
  await doublePress(word("QC").getByRole("button", { name: "Add to dictionary" }));
  await doublePress(word("PM").getByRole("button", { name: "Edit" }));
  await word("PM").getByRole("textbox").fill("reject");
  await page.keyboard.press("Enter");
  await shows("PM＝reject");
  await press("Skip in bulk");
  await page.getByRole("checkbox", { name: "Select all" }).click();
  // With QC and PM settled, QA, QB and Loose remain; "Select all" takes two, as Loose can't be
  // skipped.
  await shows("2 selected");
  // The search ignores the space and the case, and narrows the selection with it: only QA is
  // skipped, so QB and Loose are the 2 left to confirm.
  await page.getByPlaceholder("Search entries").fill(" qa");
  await shows("1 selected");
  await press("Skip");
  await button("Dictionary 2 to confirm").waitFor();
  await page.getByPlaceholder("Search entries").fill("");
  await word("QB").waitFor();
  await press("Edit · PM");
  await press("Delete entry");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await word("PM").waitFor({ state: "detached" });

  await press("Export data");
  mkdirSync(atHome("out"));
  async function exportTo(path: string): Promise<void> {
    // A dialog adds a line to "asked", so a change in that file shows that it was opened for this
    // very export.
    const asked = textAt("asked");
    // An empty path stays empty and isn't joined to the home folder; the dialog then answers as if
    // the user had cancelled it.
    writeFileSync(atHome("answer"), path && atHome(path));
    await press("Export");
    await expect.poll(() => textAt("asked")).not.toBe(asked);
    // A trial click only waits until the button could be pressed, which tells that the export is
    // over.
    await button("Export").click({ trial: true });
  }
  await exportTo("out/all.json");
  await shows(atHome("out/all.json"));
  const bundle = JSON.parse(textAt("out/all.json")) as ExportBundle;
  expect(textAt("out/all.json")).toBe(`${JSON.stringify(bundle, null, 2)}\n`);
  // The first field isn't a list and is skipped. The others hold five memories, two pieces of
  // knowledge, one insight and one record.
  expect(
    Object.values(bundle)
      .slice(1)
      .map((list) => list.length),
  ).toEqual([5, 2, 1, 1]);
  await exportTo("");
  await choose("Markdown");
  // This takes the memories out of the choice, so the Markdown file has three headings and not
  // four.
  await press("Memories");
  await exportTo("out/some.md");
  expect(textAt("out/some.md").match(/^## .*/gm)).toEqual([
    "## Knowledge (2)",
    "## Insights (1)",
    "## Records (1)",
  ]);
  // Exactly two files: the cancelled export has left nothing, nor have the others left anything
  // half-written.
  expect(readdirSync(atHome("out"))).toEqual(["all.json", "some.md"]);
  // The folder "gone" was never made, so writing fails with ENOENT and the page has to name the
  // folder.
  await exportTo("gone/some.md");
  await shows(`could not be written into ${atHome("gone")} (ENOENT)`);

  await press("Overview");
  await press(/^Erase all memory/);
  await answerPrompt("清除");
  await shows("does not match ERASE");
  // The dialog is left open while the profile changes; it must close by itself, or its answer
  // would erase the memory of another profile. Back in "default", the counts are untouched.
  await press(/^Erase all memory/);
  await page.getByRole("dialog").waitFor();
  await changeProfile(page, `create("Work")`);
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await changeProfile(page, `switch("default")`);
  await expectCounts(["5", "2", "1"]);

  await press(/^Erase all memory/);
  // Case, spaces and the brackets around the word are forgiven, whereas a different word was
  // refused above.
  await answerPrompt(" 【erase】 ");
  // The 3 assets are the two pieces of knowledge and the insight.
  await shows("Erased 1 records, 3 assets, 5 memories and 0 originals");
  await press("Settings");
  expect(await page.getByRole("definition").allTextContents()).not.toContain("5");
  await expectCounts(["0", "0", "0"]);
  // The connected model outlives the erasure, while the words still waiting are gone with the
  // memory.
  await button(/^Local API Reader/).waitFor();
  await press("Dictionary");
  await shows("Nothing to confirm");
});
