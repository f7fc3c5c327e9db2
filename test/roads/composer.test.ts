import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { readingModel } from "../reading-model.ts";
import { silence, StandInVendor, type Answer } from "../stand-in-vendor.ts";
import { changeProfile, dropPaths, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = "Noted.";
  vendor.models = [{ id: "deepseek-flash" }];
  program = new TestProgram(vendor, {
    // Files with Chinese names have to arrive in a locale without them too.
    env: { DEEPSEEK_API_KEY: "key", STAND_IN_PLATFORM: "linux", LANG: "C" },
  });
  program.lend("zenity", "cat ~/answer");
  page = await program.start();
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
});

const field = () => page.locator("textarea");
const written = () => field().inputValue();
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const pick = (name: RegExp) => page.getByRole("menu").getByText(name).first().click();
const says = (text: string) => page.getByRole("main").getByText(text).first().waitFor();
const lastSaid = () => JSON.stringify(vendor.requests.at(-1)?.body.messages.at(-1));

async function send(text: string, key = "Enter"): Promise<void> {
  await field().fill(text);
  await field().press(key);
}

/** Begins a run whose answer waits for the returned function. */
async function beginRun(): Promise<(answer: Answer) => void> {
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<Answer>()];
  vendor.answer(() => {
    asked.resolve();
    return answer.promise;
  });
  await send("Take your time");
  await asked.promise;
  await button("Stop").waitFor();
  return answer.resolve;
}

test("what is chosen for a new chat holds for its first run; the next one keeps the model alone", async () => {
  await button("New agent session").click();
  await button("Kestrilon · Reader").click();
  await pick(/flash/i);
  await button("Thinking").click();
  await button(/^Auto/).click();
  await pick(/^Read-only/);
  await button("Skill").click();
  await pick(/^brain/);
  for (const folder of ["", "notes"]) {
    mkdirSync(join(program.home, folder), { recursive: true });
    writeFileSync(join(program.home, "answer"), join(program.home, folder));
    await button("Default directory").click();
    await pick(/^Choose another/);
    await says(folder || "Your home folder can't be the working directory");
  }
  await send("Hello");
  await says("Noted.");
  const [{ model, system, text, body }] = vendor.requests as [(typeof vendor.requests)[0]];
  expect([model, body.thinking]).toEqual(["deepseek-flash", { type: "disabled" }]);
  expect(system).toContain(`${join(program.home, "notes")}\n- 权限档:只读`);
  expect(text).toContain("「brain」");
  await button(/^Context \d+% used/).click();
  await says("Estimated by characters");
  expect(await page.getByRole("main").getByRole("button", { name: "notes" }).count()).toBe(0);

  await button("New agent session").click();
  for (const name of [/^Kestrilon · .*flash/i, /^Auto/, "Skill", "Default directory"])
    await button(name).waitFor();
  expect(await button(/^Context/).count()).toBe(0);
});

test("whoever opens a chat writes on, Stop leaves nothing of a first message, and a question goes with its library", async () => {
  const chats = page.getByRole("complementary");
  await page.getByRole("tab", { name: "Relations" }).click();
  await button("New agent session").click();
  await page.keyboard.type("Tell me more");
  await expect.poll(written).toBe("Tell me more");
  await page.getByRole("tab", { name: "Relations" }).click();
  await chats.getByText("Hello", { exact: true }).click();
  await page.keyboard.type(" of it");
  await expect.poll(written).toBe("Tell me more of it");

  await button("New agent session").click();
  vendor.answer(silence);
  await page.keyboard.press("Enter");
  await chats.getByText("Tell me more of it").waitFor();
  await button("Stop").click();
  await expect.poll(written).toBe("Tell me more of it");
  await chats.getByText("Tell me more of it").waitFor({ state: "detached" });

  await chats.getByText("Hello", { exact: true }).hover();
  await chats.getByRole("button", { name: "Delete" }).click();
  await page.getByRole("dialog").waitFor();
  await changeProfile(page, 'create("Other")');
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await changeProfile(page, 'switch("default")');
  await chats.getByText("Hello", { exact: true }).waitFor();
  await button("New agent session").click();
});

test("a queued message is edited and starts after the run; another is steered into it", async () => {
  const answer = await beginRun();
  await send("Second", "Control+Enter");
  await send("Third", "Control+Enter");
  await button("Second").click();
  await page.keyboard.type(", edited");
  await page.keyboard.press("Enter");
  await page.getByRole("listitem").filter({ hasText: "Third" }).getByText("Steer now").click();
  await button("Second, edited").waitFor();
  await says("Waiting for next step…");
  vendor.answer("About the third.", "About the second.");
  answer("Done.");
  await says("About the second.");
  expect(lastSaid()).toContain("Second, edited");
  expect(vendor.requests.at(-2)?.text).toContain("Third");
});

test("words and links can be dragged into the field; beside it, a link doesn't replace the page", async () => {
  vendor.answer("Ask [the tea house](https://tea.example/) first.");
  await send("Where?");
  const link = page.getByRole("link", { name: "the tea house" });
  await link.dragTo(page.getByRole("complementary"));
  await link.dragTo(field());
  await expect.poll(written).toBe("https://tea.example/");
});

test("what is copied from a dark window can be read on white paper", async () => {
  await page.emulateMedia({ colorScheme: "dark" });
  await page.getByRole("main").getByText("Where?").last().click({ clickCount: 3 });
  await page.keyboard.press("Control+c");
  await page.context().grantPermissions(["clipboard-read"]);
  const html = await page.evaluate<string>(
    `navigator.clipboard.read().then(([item]) => item.getType("text/html")).then((html) => html.text())`,
  );
  const [, red] = /[ "]color: rgb\((\d+)/.exec(html)!;
  expect(Number(red)).toBeLessThan(100);
  expect(await page.locator("html").getAttribute("data-theme")).toBe("dark");
});

test("files for the memory never reach the agent: not by queueing, nor when they can't be read", async () => {
  const path = join(program.home, "日记.md");
  const stage = async () => {
    writeFileSync(path, "# Trip\n\nLighthouses were built of granite.");
    await dropPaths(page, [path]);
    await button("Save to memory").click();
  };
  const before = vendor.requests.length;
  await stage();
  writeFileSync(path, "Changed since");
  await send("A private note");
  await says("Can’t be read, left out: 日记.md");
  await expect.poll(written).toBe("A private note");
  expect(vendor.requests).toHaveLength(before);

  await beginRun();
  vendor.otherwise = readingModel;
  await stage();
  await send("From my trip", "Control+Enter");
  await says("1 knowledge · 0 insights · 0 memories");
  expect(await page.getByText("Queued", { exact: true }).count()).toBe(0);
});

test("a reload keeps what is being written; after a restart a queued message waits for the user", async () => {
  await send("Tomorrow", "Control+Enter");
  await button("Tomorrow").waitFor();
  await field().fill("Half a thought");
  await page.reload();
  await button("Tomorrow").waitFor();
  expect(await written()).toBe("Half a thought");
  await program.stop();
  page = await program.start();
  vendor.answer("Good morning.");
  await page.getByRole("complementary").getByText("Take your time").click();
  await button("Send now").click();
  await says("Good morning.");
  expect(lastSaid()).toContain("Tomorrow");
});
