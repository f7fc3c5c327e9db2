/*
 * Works the chat page as a user does: typing, dropping files, stopping, reloading. All tests share
 * one program, one page and one vendor, set up once, so they run in order and each has to leave
 * the page fit for the next. A test hands the vendor the answer it needs beforehand, and `model`
 * stands in for the rest. Where something passing has to be seen, a promise holds back the model
 * or a request until the test has looked.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { MemoryToolOutput } from "#memory-tools";
import { readingModel } from "../reading-model.ts";
import { silence, StandInVendor, type Answer, type VendorRequest } from "../stand-in-vendor.ts";
import { dropPaths, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
/** What the user has on his computer. */
const files = mkdtempSync(join(tmpdir(), "kestrilon-files-"));

/** Reads records; in a chat it first recalls what the question begins with, then cites it. */
function model(request: VendorRequest): Answer {
  const { messages, tools } = request.body;
  const mayRecall = tools?.some(({ function: tool }: any) => tool.name === "recall");
  if (!mayRecall) return readingModel(request);
  const last = messages.at(-1);
  if (last.role === "user") return { call: "recall", args: { query: "Lighthouses" } };
  const { hits } = JSON.parse(last.content) as MemoryToolOutput<"recall">;
  // Hits without an evidence list are passed over. If none has any, the next line throws, so a
  // question must follow a record that was read.
  const [first] = hits.flatMap((hit) => ("evidence" in hit ? hit.evidence : []));
  return `They were built of granite [[ev:${first!.evidenceId}]].`;
}

/** Says a word whenever it is let. */
function wordByWord(...words: string[]) {
  // Each word has a promise of its own. One that is resolved before `speak` gets there stays
  // resolved, so no word is lost.
  const waiting = words.map((word) => ({ word, ...Promise.withResolvers<void>() }));
  async function* speak() {
    for (const { word, promise } of waiting) {
      await promise;
      yield word;
    }
  }
  // One iterator serves every call of `next`, so each call frees the following word. A call beyond
  // the last word throws.
  const gates = waiting.values();
  return { speak, next: () => gates.next().value!.resolve() };
}

const field = () => page.getByRole("textbox");
/**
 * Looks in the main part of the page only, so the same text in a side panel doesn't count.
 */
const says = (text: string | RegExp) => page.getByRole("main").getByText(text).waitFor();
/**
 * Each attached file has one such button, so their number is the number of files waiting to be
 * sent.
 */
const staged = () => page.getByRole("button", { name: "Remove" });
const newChat = () => page.getByRole("button", { name: "New agent session" }).click();

async function send(text: string): Promise<void> {
  await field().fill(text);
  await field().press("Enter");
}

async function drop(name: string): Promise<void> {
  const path = join(files, name);
  writeFileSync(path, "# Trip\n\nLighthouses were built of granite.");
  await dropPaths(page, [path]);
}

/** Answers a request to the chats in the host's place until the function returned is called. */
async function intercept(method: string, answer: string): Promise<() => Promise<void>> {
  // `answer` is source code that runs inside this block, so it can use `isOver`, `url`, `request`
  // and the original `fetch`. It is evaluated anew for each request whose body names the method in
  // quotes; the others pass through. Once `passOn` is called, the original `fetch` is put back.
  await page.evaluate(`{
    const { fetch } = window;
    const isOver = new Promise((over) => (window.passOn = over));
    isOver.then(() => (window.fetch = fetch));
    window.fetch = (url, request) =>
      String(request?.body).includes('"${method}"') ? ${answer} : fetch(url, request);
  }`);
  return () => page.evaluate("passOn()");
}

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = model;
  program = new TestProgram(vendor);
  page = await program.start();
});
// The program goes before the vendor it talks to, and the files go last.
afterAll(async () => {
  await program.remove();
  await vendor.close();
  rmSync(files, { recursive: true });
});

test("a question asked too early comes back; then its answer grows and stays", async () => {
  const passOn = await intercept(
    "session/create",
    `Promise.resolve(new Response('{"error":"harness_not_ready"}', { status: 503 }))`,
  );
  await newChat();
  await send("How were they built?");
  await says("Starting the session service…");
  // The text is back in the field, which is why a bare Enter sends it further down.
  await expect.poll(() => field().inputValue()).toBe("How were they built?");
  // Has to come before that Enter, or the new session would be refused again.
  await passOn();

  const answer = wordByWord("They were ", "built of ", "granite.");
  vendor.answer(answer.speak());
  await field().press("Enter");
  answer.next();
  // The pattern is fixed at both ends, so each wait is met by exactly the words let out so far and
  // not by a longer text.
  await says(/^They were$/);
  answer.next();
  await says(/^They were built of$/);
  answer.next();
  await says(/^They were built of granite.$/);
  // After a reload the answer can't come from what the page had in memory.
  await page.reload();
  await says(/^They were built of granite.$/);
});

test("a file becomes memories under the user's eyes, and an answer cites them", async () => {
  // The reading is held here, so that "Processing" stands long enough to be seen.
  const { promise: mayRead, resolve: read } = Promise.withResolvers<void>();
  vendor.answer(async (request) => {
    await mayRead;
    return readingModel(request);
  });
  await newChat();
  await drop("Lighthouse.md");
  await page.getByRole("button", { name: "Save to memory" }).click();
  await send("From my trip");
  await says("From my trip");
  const card = page.getByRole("region", { name: "Cleanup" });
  await card.getByText("Processing", { exact: true }).waitFor();
  read();
  await card.getByText("1 knowledge · 0 insights · 0 memories").waitFor();
  await page.getByRole("tab", { name: "Records" }).click();
  await page.getByRole("complementary").getByText("Done").waitFor();
  await page.getByRole("tab", { name: "Work" }).click();

  // The question goes through both steps of `model`, and the `[[ev:…]]` mark in its answer becomes
  // the "[1]" checked below.
  await send("What were they built of?");
  await says("They were built of granite");
  const sources = page.getByRole("navigation", { name: "Answer citations" });
  await sources.waitFor();
  expect(await page.getByTitle("View citation 1").textContent()).toBe("[1]");
});

test("text and files of a turn that is stopped at once come back", async () => {
  await newChat();
  // No answer comes, so the turn is stopped before the model has said anything.
  vendor.answer(silence);
  await drop("notes.md");
  await send("Read this");
  await page.getByRole("button", { name: "Stop" }).click();
  await staged().waitFor();
  await expect.poll(() => field().inputValue()).toBe("Read this");
  // In another chat it is a file like any other.
  await newChat();
  vendor.answer("I have read it.");
  // Sends the returned text and file as they stand, without filling the field again.
  await field().press("Enter");
  await says("I have read it.");
  expect(await staged().count()).toBe(0);
});

test("a file dropped during a send waits for the next one; folders stay out", async () => {
  await newChat();
  // The request is only delayed: it waits for `passOn` and then goes out unchanged. Until then the
  // send is under way.
  const passOn = await intercept("run/start", "isOver.then(() => fetch(url, request))");
  vendor.answer("Hello.");
  await drop("first.md");
  await send("Hi");
  // `first.md` has left the field with the message, so what is staged from here on belongs to the
  // next one.
  await staged().waitFor({ state: "detached" });
  const folder = join(files, "folder");
  mkdirSync(folder);
  writeFileSync(join(files, "second.md"), "2");
  // The notice stands there for some seconds only.
  await Promise.all([
    says("Folders can’t be added. Choose the files inside instead."),
    dropPaths(page, [folder, join(files, "second.md")]),
  ]);
  await passOn();
  await says("Hello.");
  await says("second.md");
  // Only `second.md` is left: the folder was turned away and `first.md` has been sent.
  expect(await staged().count()).toBe(1);
  // The page is shared, so the waiting file is taken off again.
  await staged().click();
});

test("the invitation to drop leaves with the files, also when what they passed over has vanished", async () => {
  // The drag is sent through the browser's own protocol, which allows a drag that hovers and
  // leaves without a drop.
  const devTools = await page.context().newCDPSession(page);
  // `second.md` was written by the test before this one.
  const data = { items: [], files: [join(files, "second.md")], dragOperationsMask: 1 };
  const drag = (type: "dragEnter" | "dragOver", x: number) =>
    devTools.send("Input.dispatchDragEvent", { type, x, y: 300, data });
  // This is the element the drag enters. It is removed while the drag is above it, so the page
  // can't count on hearing from it that the drag has left.
  const below = await page.evaluateHandle("document.elementFromPoint(600, 300)");
  await drag("dragEnter", 600);
  const invitation = page.getByText("Drop to attach");
  await invitation.waitFor();
  await below.evaluate("element => element.remove()");
  await drag("dragOver", 700);
  // A negative x lies beyond the left edge, so the drag is outside of the page.
  await drag("dragOver", -50);
  await expect.poll(() => invitation.count()).toBe(0);
  // Brings back the removed element for the tests that follow.
  await page.reload();
});

test("Enter sends once, however long it is held, and not while it confirms characters", async () => {
  await newChat();
  // Earlier tests have made requests too, so only the difference counts.
  const before = vendor.requests.length;
  vendor.answer("你好。");
  await field().focus();
  const keys = await page.context().newCDPSession(page);
  // Opens a composition, as an input method does for "ni". The Enter that follows is reported as
  // "Process", which means that it belongs to the input method and must not send.
  await keys.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  await keys.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: "Process",
    code: "Enter",
    windowsVirtualKeyCode: 229,
  });
  await keys.send("Input.insertText", { text: "你" });
  // The character is still in the field, so the Enter only confirmed it.
  expect(await field().inputValue()).toBe("你");

  // Key down three times without a release is what holding the key looks like. One request in all
  // may come of it.
  for (let repeat = 0; repeat < 3; repeat++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await says("你好。");
  expect([await field().inputValue(), vendor.requests.length - before]).toEqual(["", 1]);
});
