// Starts and stops the program: one process for each data folder, one open library, one window.
import { randomBytes } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { isDesktopLocale } from "#catalogue";
import {
  bridgeAnswers,
  createLibraries,
  createWindow,
  currentProfile,
  getLocale,
  initLocale,
  log,
  stackOf,
  t,
  userDataPath,
} from "#desktop";
import { setLocaleResolver } from "#language";
import {
  applicationDataFolder,
  claimFolder,
  hasDisplay,
  provideBrowser,
  showErrorBox,
  type AppWindow,
} from "#platform";

const development = process.argv.includes("--dev");
const { env } = process;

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

const startLocale = development ? env["KESTRILON_LOCALE"] : null;
initLocale(userData, isDesktopLocale(startLocale) ? startLocale : null);
setLocaleResolver(getLocale);

const token = randomBytes(24).toString("hex");
const libraries = createLibraries(userData, token);

let closing = false;
/** Closes window and library; what hangs is left behind after two seconds. */
async function quit(): Promise<void> {
  if (!closing) {
    closing = true;
    const closed = Promise.allSettled([window?.close(), libraries.close()]);
    await Promise.race([closed, wait(2000)]);
  }
  process.exit(0);
}
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
  process.on(signal, () => void quit());

async function fail(title: string, error: unknown): Promise<never> {
  await showErrorBox(title, stackOf(error));
  process.exit(1);
}

const browser = provideBrowser(() =>
  log("没有找到浏览器,正在安装 Chromium · No browser found, installing Chromium"),
);
if (!browser) {
  await showErrorBox(
    "Kestrilon",
    `Kestrilon 的窗口需要一个已安装的浏览器:Google Chrome、Microsoft Edge、Chromium 或 Brave。
Kestrilon's window needs an installed browser: Google Chrome, Microsoft Edge, Chromium or Brave.`,
  );
  process.exit(1);
}

// The browser starts while the library opens; the page's first question waits for both.
const opened = libraries.syncLibrary(currentProfile(userData).id);
opened.catch((error: unknown) => fail(t("shell.startFailedTitle"), error));
const headless = !hasDisplay();
window = await createWindow({
  userData,
  browser,
  headless,
  devOrigin: (development && env["KESTRILON_RENDERER_URL"]) || null,
  development,
  answers: bridgeAnswers(userData, libraries),
}).catch((error: unknown) => fail("Kestrilon", error));
void window.closed.then(quit);

await opened;
if (headless)
  log(
    `没有显示器,页面在后台运行 · No display, so the page runs unseen. ${libraries.current()?.server.origin}`,
  );
