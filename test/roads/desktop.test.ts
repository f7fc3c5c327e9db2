import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ProfileList, ServerInfo } from "#api";
import { drivePage } from "../browser.ts";
import { silence, StandInVendor } from "../stand-in-vendor.ts";
import { changeProfile, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;

beforeEach(async () => {
  vendor = await StandInVendor.start();
});
afterEach(async () => {
  await program.remove();
  await vendor.close();
});

/** Calls the bridge as the page does. */
const host = <Answer>(call: string) => page.evaluate<Answer>(`kestrilon.${call}`);
const atHome = (...path: string[]) => join(program.home, ...path);
const textAt = (name: string) =>
  existsSync(atHome(name)) ? readFileSync(atHome(name), "utf8") : "";
const field = () => page.getByRole("textbox");
const newChat = () => page.getByRole("button", { name: "New agent session" }).click();

test("libraries are made, left and deleted; one that is busy or broken changes nothing", async () => {
  program = new TestProgram(vendor);
  page = await program.start();
  const info = await host<ServerInfo>("getServerInfo()");
  await host(`setIdentity({ name: " Mira " })`);
  vendor.answer(silence);
  await newChat();
  await field().fill("A question of the first library");
  await field().press("Enter");
  await expect.poll(() => vendor.requests).toHaveLength(1);
  await expect(host(`profiles.create("Work")`)).rejects.toThrow("has active tasks");
  await page.getByRole("button", { name: "Stop" }).click();
  await page.getByRole("button", { name: "Send" }).waitFor();
  vendor.answer("An answer");
  await field().press("Enter");
  await page.getByText("An answer").waitFor();
  await field().fill("A draft");

  await changeProfile(page, `create("Work")`);
  const { currentId: work } = await host<ProfileList>("profiles.list()");
  await page.getByText("No chats yet").waitFor();
  expect(page.url()).not.toContain("agent=");
  expect(await host("getServerInfo()")).toEqual(info);
  await expect(host(`profiles.delete("${work}")`)).rejects.toThrow("in use");
  await changeProfile(page, `switch("default")`);
  await page.getByText("A question of the first library").click();
  await page.getByText("An answer").waitFor();
  expect(await field().inputValue()).toBe("A draft");

  const folder = join(program.userData, "profiles", work);
  rmSync(folder, { recursive: true });
  writeFileSync(folder, "No folder can be made here");
  await expect(changeProfile(page, `switch("${work}")`)).rejects.toThrow("ENOTDIR");
  expect(await host("getServerInfo()")).toEqual(info);

  // The next start begins while this one is still quitting.
  const stopped = program.stop();
  page = await program.start();
  await stopped;
  await page.getByText("A question of the first library").waitFor();
  expect(await host("getDesktopState()")).toMatchObject({ identity: { name: "Mira" } });
  expect(await host(`profiles.delete("${work}")`)).toMatchObject({ profiles: [{ id: "default" }] });
  expect(readdirSync(join(program.userData, "profiles"))).toEqual(["default"]);
});

test("a library whose deletion is cut off by a kill is gone after the next start, and no other", async () => {
  program = new TestProgram(vendor);
  page = await program.start();
  const profiles = join(program.userData, "profiles");
  const make = async (name: string) => (await changeProfile(page, `create("${name}")`)).currentId;
  const [kept, work] = [await make("Kept"), await make("Work")];
  await changeProfile(page, `switch("default")`);
  for (let file = 0; file < 20_000; file++) writeFileSync(join(profiles, work, `${file}`), "");

  const left = () => readdirSync(profiles).filter((name) => name.startsWith(work));
  host(`profiles.delete("${work}")`).catch(() => {});
  await expect.poll(left, { interval: 1 }).not.toEqual([work]);
  await program.stop("SIGKILL");
  expect(left()).toHaveLength(1);

  page = await program.start();
  await expect.poll(left).toEqual([]);
  expect(existsSync(join(profiles, kept, "data/kestrilon.db"))).toBe(true);
  expect((await host<ProfileList>("profiles.list()")).profiles).toHaveLength(2);
});

test("folders are chosen and files saved through the system's dialogs", async () => {
  program = new TestProgram(vendor, { env: { STAND_IN_PLATFORM: "linux" } });
  program.lend("zenity", `printf '%s\\n' "$@" > ~/asked; cat ~/answer`);
  program.lend("xdg-open", `echo "$1" >> ~/opened`);
  page = await program.start();
  const answer = (path: string) => writeFileSync(atHome("answer"), `${path}\n`);

  answer(program.home);
  expect(await host("pickDirectory()")).toEqual({ error: expect.stringContaining("home folder") });
  answer(atHome("notes"));
  expect(await host("pickDirectory()")).toEqual({ path: atHome("notes") });
  expect(await host("listRecentCwds()")).toEqual([]);
  mkdirSync(atHome("notes"));
  expect(await host("listRecentCwds()")).toEqual([atHome("notes")]);

  const save = `saveTextFile({ suggestedName: "../x.md", content: "茶 tea\\n".repeat(2_500_000) })`;
  answer(atHome("notes", "chosen.md"));
  expect(await host(save)).toBe(atHome("notes", "chosen.md"));
  expect(textAt("asked")).toContain(`--filename=${atHome("Downloads", "x.md")}\n`);
  expect(textAt("notes/chosen.md") === "茶 tea\n".repeat(2_500_000)).toBe(true);
  rmSync(atHome("answer"));
  expect(await host(`saveTextFile({ suggestedName: "y.md", content: "" })`)).toBeNull();
  expect(readdirSync(atHome("notes"))).toEqual(["chosen.md"]);
  // A dialog that can't be shown was not cancelled by anybody.
  program.lend("zenity", "exit 255");
  program.lend("kdialog", "exit 254");
  expect(await host(`saveTextFile({ suggestedName: "y.md", content: "" })`)).toBe(
    atHome("Downloads", "y.md"),
  );

  const { origin, token } = await host<ServerInfo>("getServerInfo()");
  await page.evaluate(
    `open("${origin}/api/sources/a/original?token=${token}"); open("https://example.org/")`,
  );
  await expect.poll(() => textAt("opened")).toBe("https://example.org/\n");
});

test("on Windows, closing asks once and goes to the tray without losing a draft", async () => {
  program = new TestProgram(vendor, { env: { STAND_IN_PLATFORM: "win32" } });
  program.lend(
    "powershell",
    `if [ -z "$TRAY_OPEN" ]; then echo "$DIALOG_TEXT" >> ~/asked; echo "0 True"; exit; fi
    echo shown >> ~/tray; tail -f --pid=$$ ~/clicks & cat > /dev/null`,
  );
  writeFileSync(atHome("clicks"), "");
  page = await program.start();
  page.on("dialog", () => {}); // The host answers the browser's question.
  await newChat();
  await page.reload();
  await field().fill("A draft");
  await field().click();
  expect(textAt("asked")).toBe("");

  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Page.close");
  await expect.poll(() => textAt("tray")).toBe("shown\n");
  expect(await field().inputValue()).toBe("A draft");
  expect(await host("closeAction.get()")).toBe("tray");

  await field().fill("");
  const gone = new Promise((closed) => page.context().browser()!.once("disconnected", closed));
  await expect
    .poll(() =>
      devTools.send("Page.close").then(
        () => false,
        () => true,
      ),
    )
    .toBe(true);
  await gone;
  const folder = join(program.userData, "browser");
  rmSync(join(folder, "DevToolsActivePort"), { force: true });
  expect(await program.run()).toBe(0); // A second start opens the window again.
  page = await drivePage(folder);
  await field().waitFor();
  expect(page.url()).toContain("agent=new");
  expect(textAt("asked").match(/minimize it to the system tray/g)).toHaveLength(1);
});
