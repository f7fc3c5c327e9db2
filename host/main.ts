// Starts and stops the program: one process for each data folder, one open library, one window.
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import packageJson from "../package.json" with { type: "json" };
import { setLocaleResolver } from "#language";
import {
  applicationDataFolder,
  claimFolder,
  hasDisplay,
  log,
  messageOf,
  provideBrowser,
  showErrorBox,
  stackOf,
  startBrowser,
  userDataPath,
  type AppWindow,
} from "#platform";

const development = process.argv.includes("--dev");
const { env } = process;
delete env["NODE_COMPILE_CACHE"]; // It is this program's own, not its children's.

const userData = userDataPath(
  applicationDataFolder(),
  !development,
  "stable",
  process.argv.slice(2),
  env["KESTRILON_USER_DATA_DIR"],
);
let window: AppWindow | undefined;
if (!(await claimFolder(userData, () => void window?.raise()))) {
  log("已有一个 Kestrilon 在用这个数据目录,把它叫到前台后退出");
  process.exit(0);
}

const program = provideBrowser(() =>
  log("没有找到浏览器,正在安装 Chromium · No browser found, installing Chromium"),
);
if (!program) {
  await showErrorBox(
    "Kestrilon",
    `Kestrilon 的窗口需要一个已安装的浏览器:Google Chrome、Microsoft Edge、Chromium 或 Brave。
Kestrilon's window needs an installed browser: Google Chrome, Microsoft Edge, Chromium or Brave.`,
  );
  process.exit(1);
}
const headless = !hasDisplay();
const browser = startBrowser({
  program,
  folder: join(userData, "browser"),
  headless,
  title: "Kestrilon",
  background: "#050A16",
  width: 1440,
  height: 900,
});

/** What quitting closes. */
const running = [browser.close];
let closing = false;
/** Whatever hangs is left behind after two seconds. */
async function quit(): Promise<never> {
  if (!closing) {
    closing = true;
    await Promise.race([Promise.allSettled(running.map((close) => close())), wait(2000)]);
  }
  process.exit(0);
}
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
  process.on(signal, () => void quit());

// The browser takes longest to start, so everything else is loaded only now, beside it.
const { bridgeAnswers, createLibraries, createWindow, currentProfile, getLocale, initLocale, t } =
  await import("#desktop");

initLocale(userData, development ? env["KESTRILON_LOCALE"] : undefined);
setLocaleResolver(getLocale);

const libraries = createLibraries({
  userData,
  token: randomBytes(24).toString("hex"),
  version: packageJson.version,
});
running.push(libraries.close);

async function fail(title: string, text: string): Promise<never> {
  if (closing) await quit();
  await showErrorBox(title, text);
  process.exit(1);
}

// The page's first question waits until the library is open.
const opened = Promise.try(() => libraries.syncLibrary(currentProfile(userData).id)).catch(
  (error: unknown) => fail(t("shell.startFailedTitle"), stackOf(error)),
);
window = await createWindow({
  browser,
  devOrigin: (development && env["KESTRILON_RENDERER_URL"]) || null,
  development,
  answers: bridgeAnswers(userData, libraries),
}).catch((error: unknown) => fail("Kestrilon", messageOf(error)));
void window.closed.then(quit);

await opened;
if (headless)
  log(
    `没有显示器,页面在后台运行 · No display, so the page runs unseen. ${libraries.current()?.server.origin}`,
  );
