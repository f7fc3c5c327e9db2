import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { routes, type NotificationPage, type ProfileList, type ServerInfo } from "#api";
import { drivePage } from "../browser.ts";
import { clientOf } from "../library-client.ts";
import { readingModel } from "../reading-model.ts";
import { announcement, StandInBackend } from "../stand-in-backend.ts";
import { StandInVendor, type Answer, type VendorRequest } from "../stand-in-vendor.ts";
import {
  changeProfile,
  chatsOf,
  dropText,
  TestProgram,
  type TestProgramOptions,
} from "../start.ts";

let page: Page;
/** The model waits for this before it says anything. */
let go = Promise.resolve();

function model(request: VendorRequest): Answer {
  const isChat = request.body.tools?.some((tool: any) => tool.function.name === "recall");
  if (!isChat) return readingModel(request);
  if (!request.text.includes("Write")) return "An answer.";
  return { call: "write", args: { path: "/elsewhere/note.txt", content: "Note" } };
}

async function newProgram(options: TestProgramOptions = {}): Promise<TestProgram> {
  const vendor = await StandInVendor.start();
  vendor.otherwise = (request) => go.then(() => model(request));
  const program = new TestProgram(vendor, { hasAlerts: true, ...options });
  onTestFinished(() => program.remove().then(() => vendor.close()));
  return program;
}

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).first();
const bell = (unread: number) =>
  button(unread ? `Notifications · ${unread} unread` : "Notifications");
const panel = () => page.getByRole("dialog", { name: "Notifications" });
const host = <Result>(call: string) => page.evaluate<Result>(`kestrilon.${call}`);
const currentProfile = async () => (await host<ProfileList>("profiles.list()")).currentId;
const unreadKinds = async () =>
  (await host<NotificationPage>("notifications.list()")).items.map(({ kind }) => kind);

/** Holds the model up until the returned function is called. */
function holdModel(): () => void {
  const held = Promise.withResolvers<void>();
  go = held.promise;
  return held.resolve;
}

/** The record is read once its chat stands on the screen. */
async function feed(name: string): Promise<void> {
  const release = holdModel();
  await dropText(page, `${name}.md`, `${name} are everywhere.`);
  await button("Save to memory").click();
  await page.getByRole("textbox").press("Enter");
  await page.getByRole("region", { name: "Cleanup" }).getByText(name).first().waitFor();
  release();
}

/** Starts a chat beside the one on the screen. */
async function askElsewhere(title: string, prompt: string) {
  const chats = await chatsOf(page);
  const { sessionId } = await chats.rpc("session/create", { provider: "kestrilon", title });
  await chats.rpc("run/start", { sessionId, prompt });
  return { chats, sessionId };
}

test("what ends elsewhere alerts once; what ends on the screen does not", async () => {
  await using backend = await StandInBackend.start();
  const program = await newProgram({ backend });
  page = await program.start();

  await feed("Lighthouses");
  await page.getByText("Your materials are ready").waitFor();
  await bell(1).waitFor();
  await button("View").click();
  await page.getByRole("article").waitFor();
  await bell(0).waitFor();

  await page.getByRole("tab", { name: "Work" }).click();
  await button("New agent session").click();
  await page.getByRole("textbox").fill("A question");
  await page.getByRole("textbox").press("Enter");
  await page.getByRole("main").getByText("An answer.").waitFor();
  const done = await askElsewhere("Secret plans", "Another question");
  await page.getByText("The reply in Secret plans is complete.").waitFor();
  await askElsewhere("Notes", "Write it down");
  await page.getByText("An action needs your approval").waitFor();
  expect(await unreadKinds()).toEqual(["approval_needed", "conversation_done"]);

  await done.chats.rpc("session/delete", { sessionId: done.sessionId });
  await bell(1).waitFor();
  expect(readFileSync(join(program.userData, "notifications.db"), "latin1")).not.toContain(
    "Secret",
  );

  await feed("Gulls");
  await bell(2).waitFor();
  const { ask } = clientOf(await host<ServerInfo>("getServerInfo()"));
  const sourceIds = (await ask(routes.sources.list)).body.items.map(({ sourceId }) => sourceId);
  await ask(routes.sources.delete, { body: { sourceIds, mode: "exclusive" } });
  await bell(1).waitFor();

  backend.announcements = [announcement("news", { body: "Line one\n<b>Line two</b>" })];
  await bell(1).click();
  await panel().getByText("2 unread").waitFor();
  await panel()
    .getByRole("button", { name: /Read announcement/ })
    .click();
  await page.getByRole("dialog", { name: "About news" }).getByText("<b>Line two</b>").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
  await bell(1).click();
  await button("Mark all as read").click();
  await panel().getByText("All read").waitFor();
  await panel().getByRole("tab", { name: "Unread" }).click();
  await panel().getByRole("paragraph").getByText("No unread notifications").waitFor();

  await button("Settings").click();
  await page.getByRole("switch", { name: "Show in-app alerts" }).click();
  await expect
    .poll(() => host("notifications.preferences()"))
    .toEqual({ inApp: false, system: true });
});

test("the system's notification leads back into its profile, unless a task runs", async () => {
  page = await (await newProgram()).start();
  await page.evaluate(`{
    window.shown = [];
    window.Notification = class extends Notification {
      constructor(...args) { super(...args); shown.push(this); }
    };
    // The user leaves the window from a frame, as from a PDF: the page hears no event of that.
    document.body.appendChild(document.createElement("iframe")).focus();
    new Promise((asked) => (document.hasFocus = () => (asked(), false)));
  }`);
  const click = (index: number) =>
    page.evaluate(`shown[${index}].dispatchEvent(new Event("click"))`);
  await askElsewhere("First", "A question");
  await bell(1).waitFor();
  const { sessionId } = await askElsewhere("Second", "A question");
  await bell(2).waitFor();
  expect(await page.evaluate("shown[1].body")).toContain("The reply in Second is complete.");

  await changeProfile(page, `create("Work")`);
  await bell(0).waitFor();
  const release = holdModel();
  await askElsewhere("Third", "A long question");
  await click(0);
  await page.getByText("A task is running.").waitFor();
  expect(await currentProfile()).not.toBe("default");
  release();
  await bell(1).waitFor();

  await click(1);
  await page.getByRole("main").getByText("An answer.").waitFor();
  expect(page.url()).toContain(sessionId);
  expect([await currentProfile(), await unreadKinds()]).toEqual(["default", []]);
});

test("without a window, the tray icon tells, and a click on its balloon opens the chat", async () => {
  const program = await newProgram({ env: { STAND_IN_PLATFORM: "win32" } });
  const [clicks, balloons] = [join(program.home, "clicks"), join(program.home, "balloons")];
  writeFileSync(clicks, "");
  program.lend("powershell", "tail -f --pid=$$ ~/clicks & cat > ~/balloons");
  page = await program.start();
  await host('closeAction.set("tray")');
  const release = holdModel();
  const { sessionId } = await askElsewhere("Plans", "A question");
  const browser = page.context().browser()!;
  const gone = new Promise((closed) => browser.once("disconnected", closed));
  void (await browser.newBrowserCDPSession()).send("Browser.close").catch(() => {});
  await gone;
  await expect.poll(() => existsSync(balloons)).toBe(true);

  release();
  await expect.poll(() => readFileSync(balloons, "utf8")).toContain("The reply in Plans");
  const folder = join(program.userData, "browser");
  rmSync(join(folder, "DevToolsActivePort"), { force: true });
  writeFileSync(clicks, "notice\n");
  page = await drivePage(folder);
  await expect.poll(() => page.url()).toContain(sessionId);
});

test("when the file of notifications can't be opened, records are still read", async () => {
  const program = await newProgram();
  mkdirSync(join(program.userData, "notifications.db"), { recursive: true });
  page = await program.start();
  await feed("Lighthouses");
  await page.getByText("1 knowledge · 0 insights · 0 memories").waitFor();
  await expect(host("notifications.counts()")).rejects.toThrow("Notification center unavailable");
});
