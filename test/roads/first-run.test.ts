import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readingModel, windowOf } from "../reading-model.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { changeProfile, chatsOf, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
beforeEach(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
});
afterEach(async () => {
  await program.remove();
  await vendor.close();
});

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const press = (name: string | RegExp) => button(name).click();
const heading = (name: string) => page.getByRole("heading", { name }).waitFor();
async function keys(...names: string[]): Promise<void> {
  for (const name of names) await page.keyboard.press(name);
}
const stateFile = () => join(program.userData, "desktop.json");

test("by keyboard through the guide; the first memory waits for a model and is then read", async () => {
  program = new TestProgram(vendor, { isNewUser: true, hasModel: false });
  page = await program.start();
  await heading("Keep your past");
  await keys("Enter");
  await heading("What will you mainly use");
  await keys("Enter", "Tab", "Tab", "Enter");
  await page.getByRole("radio", { name: /^Work knowledge/, checked: true }).waitFor();
  await keys("Tab", "Tab", "Tab", "Tab");
  for (let held = 0; held < 5; held++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await heading("Your memory belongs to you");
  await keys("Enter");
  await heading("Import your first memory");
  await keys("Tab", "Tab", "Enter", "Tab", "Tab");
  await page.keyboard.type(" Lighthouses last.\nGranite too. ");
  await press("Go back to step 2");
  await heading("What will you mainly use");
  expect(await button(/^Go back to step/).count()).toBe(3);
  await press("Go back to step 4");
  await press(/^Paste text/);
  await press("Next");
  await press("Edit KE");
  await press("Keep original");
  await press("Save meaning");
  await page.getByText("Updated with your changes").waitFor();
  await press("Next");
  await page.getByRole("radio", { name: "Kestrilon API", checked: true }).waitFor();
  expect(await page.getByText("models by default").count()).toBe(0);

  // The end of the guide can't be stored at first.
  const state = readFileSync(stateFile());
  rmSync(stateFile());
  mkdirSync(stateFile());
  await press("Enter Kestrilon");
  await button("Entering…").waitFor();
  expect(await button("Skip").isDisabled()).toBe(true);
  await page.getByText("EISDIR").click();
  rmSync(stateFile(), { recursive: true });
  writeFileSync(stateFile(), state);
  await press("Enter Kestrilon");

  await button("+ Add provider").waitFor();
  await press("Close settings");
  await page.getByRole("region", { name: "Progress" }).getByText("1 waiting for a model").waitFor();
  await press("Set up model ›");
  await press("+ Add provider");
  vendor.models = [{ id: "deepseek-new" }];
  await press(/^DeepSeek/);
  await page.getByPlaceholder("API key", { exact: true }).fill("sk-right");
  await press("Save");
  await page.getByRole("radio", { name: /^deepseek-new/ }).click();
  await expect
    .poll(() => vendor.requests.map(windowOf).join())
    .toContain("Lighthouses last.\nGranite too.");
  const original = await page.evaluate(`(async () => {
    const { origin, token } = await kestrilon.getServerInfo();
    const ask = (path) => fetch(origin + path + "?token=" + token);
    const { items } = await (await ask("/api/sources")).json();
    return (await ask("/api/sources/" + items[0].sourceId + "/original")).text();
  })()`);
  expect(original).toBe(" Lighthouses last.\nGranite too. ");
  expect(JSON.parse(readFileSync(stateFile(), "utf8"))).toMatchObject({
    onboardedAt: expect.any(String),
    onboardingSkipped: false,
    purpose: "work",
  });
});

test("a user whose state was damaged skips the guide and keeps agent and model", async () => {
  program = new TestProgram(vendor);
  writeFileSync(stateFile(), "rubbish");
  page = await program.start();
  await page.evaluate(`localStorage.setItem("kestrilon.agent.provider", "codex")`);
  await press("Get started");
  await page.getByRole("radio", { name: /^Personal/ }).click();
  await press("Next");
  await press("Next");
  await press(/^Upload files Documents/);
  async function drop(place: string, ...names: string[]): Promise<void> {
    const dataTransfer = await page.evaluateHandle(`{
      const dropped = new DataTransfer();
      for (const name of ${JSON.stringify(names)}) dropped.items.add(new File(["A text"], name));
      dropped;
    }`);
    await page.getByText(place).dispatchEvent("drop", { dataTransfer });
  }
  await drop("Choose files or drop", "a.pdf", "b.mp3");
  await page.getByText("Choose a supported file type.").waitFor();
  await drop("Import your first memory", "beside.md");
  await drop("Choose files or drop", "c.md", "d.md");
  await press(/^Upload files Documents/);
  await page.getByText("c.md, d.md", { exact: true }).waitFor();

  await press("Skip");
  await press("Enter Kestrilon");
  await press("Settings");
  expect(await page.getByText(/beside\.md|c\.md/).count()).toBe(0);
  expect(await page.evaluate(`localStorage.getItem("kestrilon.agent.provider")`)).toBe("codex");
  const { prefs } = await (await chatsOf(page)).rpc("prefs/get");
  expect(prefs.defaultModel).toBe("custom-local1/reader");

  await changeProfile(page, `create("Work")`);
  await program.stop();
  page = await program.start();
  expect(await page.getByText("Keep your past").count()).toBe(0);
  await press("Settings");
});
