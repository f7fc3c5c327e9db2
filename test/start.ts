import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { ProfileList, ServerInfo } from "#api";
import { replaceFile } from "#disk";
import { NotificationStore } from "#notifications";
import { HarnessClient } from "#window/lib";
import { drivePage, testBrowser } from "./browser.ts";
import type { StandInBackend } from "./stand-in-backend.ts";
import { computerEnv, replaceCommand, type CodingAgent } from "./computer.ts";
import type { StandInVendor } from "./stand-in-vendor.ts";

/** No machine is so busy that a step takes longer. */
const PATIENCE_MS = 120_000;

export interface TestProgramOptions {
  /** False: no model is set. */
  hasModel?: boolean;
  /** True: the first run, which begins with the guide. */
  isNewUser?: boolean;
  /** False: a computer that can keep no secrets. */
  hasKeychain?: boolean;
  /** True: finished work pops up, as it does for users, and covers a part of the page for a while. */
  hasAlerts?: boolean;
  /** The maker's backend; without it the program has none. */
  backend?: StandInBackend;
  /** The coding agents that are installed; the vendor is their model. */
  agents?: CodingAgent[];
  /** The user's own variables. */
  env?: Record<string, string>;
}

/** Makes a data folder that of a user who has been through the guide. */
export function markGuided(userData: string): void {
  replaceFile(join(userData, "desktop.json"), JSON.stringify({ onboardedAt: new Date() }));
}

function muteAlerts(userData: string): void {
  const store = new NotificationStore(join(userData, "notifications.db"));
  store.setPreferences({ inApp: false });
  store.close();
}

/**
 * The whole program as users start it, on a folder of its own; the vendor plays its default model,
 * and every vendor of the real world.
 *
 *     const program = new TestProgram(vendor);
 *     const page = await program.start();
 *     await program.remove();
 */
export class TestProgram {
  readonly userData = mkdtempSync(join(tmpdir(), "kestrilon-program-"));
  /** The user's home folder, empty at first. */
  readonly home = mkdtempSync(join(tmpdir(), "kestrilon-home-"));
  readonly #env: NodeJS.ProcessEnv;
  readonly #running = new Set<(signal?: NodeJS.Signals) => Promise<number | null>>();

  constructor(
    vendor: StandInVendor,
    {
      hasModel = true,
      isNewUser = false,
      hasKeychain = true,
      hasAlerts = false,
      backend,
      agents,
      env,
    }: TestProgramOptions = {},
  ) {
    this.#env = {
      ...computerEnv(this.home, vendor, agents),
      KESTRILON_EMBEDDING_HUB: "http://127.0.0.1:9",
      SHELL: "/bin/false",
      NODE_COMPILE_CACHE: "node_modules/.cache/node", // As `npm start` does.
      KESTRILON_BROWSER: testBrowser(),
      LANG: "en_US.UTF-8",
      LANGUAGE: "en",
      STAND_IN_VENDOR: vendor.origin,
      STAND_IN_KEYCHAIN: hasKeychain ? "present" : "absent",
      ...(backend && { STAND_IN_BACKEND: backend.origin }),
      ...env,
    };
    if (!hasAlerts) muteAlerts(this.userData);
    if (!isNewUser) markGuided(this.userData);
    if (!hasModel) return;
    const models = [{ id: "reader", name: "Reader" }];
    const endpoint = { id: "custom-local1", name: "Local", baseUrl: vendor.baseUrl, models };
    replaceFile(
      join(this.userData, "harness", "prefs.json"),
      JSON.stringify({ defaultModel: "custom-local1/reader", endpoints: [endpoint] }),
    );
  }

  /** Puts a shell script on the program's search path, in place of a program of the system. */
  lend(command: string, script: string): void {
    replaceCommand(this.home, command, script);
  }

  /** Starts it once more; resolves to its exit code. */
  run(): Promise<number | null> {
    const child = spawn(
      process.execPath,
      ["dist/tested-host/program-under-test.js", "--user-data-dir", this.userData],
      // Over the channel it hears when its test is gone.
      { env: this.#env, stdio: ["ignore", "ignore", "inherit", "ipc"] },
    );
    const ended = new Promise<number | null>((resolve) => child.once("exit", resolve));
    const stop = (signal?: NodeJS.Signals) => {
      if (signal) child.kill(signal);
      return ended;
    };
    this.#running.add(stop);
    void ended.then(() => this.#running.delete(stop));
    return ended;
  }

  /** Starts it and takes hold of its page. */
  async start(): Promise<Page> {
    const folder = join(this.userData, "browser");
    rmSync(join(folder, "DevToolsActivePort"), { force: true });
    const tooSoon = this.run().then((code) => {
      throw new Error(`The program ended with ${code}`);
    });
    const page = await Promise.race([drivePage(folder), tooSoon]);
    page.setDefaultTimeout(PATIENCE_MS);
    await page.locator("main").waitFor();
    return page;
  }

  /** Quits it as the terminal would, or by another signal; resolves to its exit codes. */
  stop(signal: NodeJS.Signals = "SIGINT"): Promise<(number | null)[]> {
    return Promise.all([...this.#running].map((stop) => stop(signal)));
  }

  /** Resolves to its exit codes when it has ended by itself. */
  ended(): Promise<(number | null)[]> {
    return Promise.all([...this.#running].map((wait) => wait()));
  }

  async remove(): Promise<void> {
    await this.stop();
    for (const folder of [this.userData, this.home]) rmSync(folder, { recursive: true });
  }
}

/** The chats of a running program, reached beside its page. */
export async function chatsOf(page: Page): Promise<HarnessClient> {
  const { origin, token } = await page.evaluate<ServerInfo>("kestrilon.getServerInfo()");
  await page.getByRole("complementary").getByLabel("Loading…").waitFor({ state: "detached" });
  return new HarnessClient({ baseUrl: `${origin}/harness`, token });
}

/** Makes a call of `kestrilon.profiles` as soon as the library is free: after opening it has work of its own. */
export async function changeProfile(page: Page, call: string): Promise<ProfileList> {
  for (const end = Date.now() + PATIENCE_MS; ; await wait(50)) {
    try {
      return await page.evaluate<ProfileList>(`kestrilon.profiles.${call}`);
    } catch (error) {
      if (!/has active tasks/.test(String(error)) || Date.now() > end) throw error;
    }
  }
}

/** Lets files or folders of this computer go over the page, as a file manager does. */
export async function dropPaths(page: Page, files: string[]): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  await page.evaluate(`{
    window.isDropped = false;
    addEventListener("drop", () => (isDropped = true), { capture: true, once: true });
  }`);
  const isDropped = () =>
    page.waitForFunction("isDropped", undefined, { timeout: 5000 }).catch(() => null);
  // A browser that hears too late that the page takes the files lets them go by: drag them again.
  do {
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await devTools.send("Input.dispatchDragEvent", { type, x: 600, y: 300, data });
  } while (!(await isDropped()));
  await devTools.detach();
}

/** Drops a file of this text on the page. */
export async function dropText(page: Page, name: string, text: string): Promise<void> {
  const dataTransfer = await page.evaluateHandle(`{
    const dropped = new DataTransfer();
    dropped.items.add(new File([${JSON.stringify(text)}], ${JSON.stringify(name)}));
    dropped;
  }`);
  await page.locator("main").dispatchEvent("drop", { dataTransfer });
}
