// Starts and stops the program: one process for each data folder, one open library, one window.
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import packageJson from "../package.json" with { type: "json" };
import type { Libraries, MainWindow } from "#desktop";
import { setLocaleResolver } from "#language";
import {
  applicationDataFolder,
  claimFolder,
  hardenTree,
  hasDisplay,
  log,
  loginShellEnv,
  openDeadEnd,
  provideBrowser,
  showErrorBox,
  stackOf,
  startBrowser,
  userDataPath,
  type BrowserProcess,
  type Keychain,
} from "#platform";
import type { PlovikTuning } from "#intake";
import type { LocalServer } from "#server";
import type { FeedSettings } from "#updates";

/** What the program reaches outside itself; a test lends its own. */
export interface Surroundings {
  /** Keeps the key of everything secret. */
  keychain: Keychain;
  /** Leads to the vendors of models. */
  fetch: typeof globalThis.fetch;
  /** Whose dialogs, tray and file manager are used. */
  platform: NodeJS.Platform;
  /** Where outside tools are listened to, in place of the usual port. */
  externalPort?: number;
  /** A backend in place of the maker's own; null: none at all. */
  backendUrl?: string | null;
  /** A feed of updates in place of the maker's own. */
  updateFeed?: FeedSettings | undefined;
  /** For a Plovik service on this computer. */
  plovikTuning?: PlovikTuning;
}

/** Settles when the window is open; the process ends with it. */
export async function startProgram(surroundings: Surroundings): Promise<void> {
  const development = process.argv.includes("--dev");
  const { env } = process;
  const developerSetting = (name: string) => (development && env[`KESTRILON_${name}`]) || undefined;

  const userData = userDataPath(
    applicationDataFolder(),
    !development,
    "stable",
    process.argv.slice(2),
    env["KESTRILON_USER_DATA_DIR"],
  );
  let window: MainWindow | undefined;
  let closed: Promise<unknown> | undefined;
  async function onSecondStart(): Promise<void> {
    if (closed) throw new Error("The program is quitting");
    await window?.raiseWorkspace();
  }
  const isFirst = await claimFolder(userData, onSecondStart).catch((error: unknown) =>
    fail(
      "Kestrilon",
      `数据目录不能使用 · The data folder can't be used: ${userData}\n${stackOf(error)}`,
    ),
  );
  if (!isFirst) {
    log("已有一个 Kestrilon 在用这个数据目录,把它叫到前台后退出");
    process.exit(0);
  }
  const newBrowser = await browserStarter(userData);
  const browser = newBrowser();

  /** What quitting closes. */
  const running = [() => (window ?? browser).close()];
  /**
   * Whatever hangs is left behind after two seconds. One Ctrl-C asks several times: the terminal, npm and
   * the start script pass it on, and the browser ends.
   */
  async function quit(): Promise<never> {
    closed ??= Promise.race([Promise.allSettled(running.map((close) => close())), wait(2000)]);
    await closed;
    process.exit();
  }
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
    process.on(signal, () => void quit());
  async function fail(title: string, text: string): Promise<never> {
    if (closed) await quit();
    await showErrorBox(title, text);
    process.exit(1);
  }

  const shown = Promise.withResolvers<void>();
  // The browser takes longest to start, so everything else is loaded only now, beside it.
  const desktop = await import("#desktop");
  const { RESTART_CODE } = await import("#updates");
  const { keychain, fetch, platform, backendUrl = desktop.apiUrl(development) } = surroundings;
  const backend = desktop.backendAt(backendUrl);
  const secureStorage = desktop.createSecureStorage(
    development ? desktop.withFaults(keychain, env) : keychain,
    (channel, payload) => window?.broadcast(channel, payload),
  );
  const largeSaves = desktop.createLargeSaves(platform);
  const shellEnv = shown.promise.then(() => loginShellEnv());
  const external = desktop.externalAccess({
    userData,
    shellEnv,
    development,
    port: Number(developerSetting("EXTERNAL_MCP_PORT")) || surroundings.externalPort,
    server: (): LocalServer | undefined => libraries.current()?.server,
  });
  const notifications = desktop.createNotifications({
    userData,
    backend,
    libraries: (): Libraries => libraries,
    window: (): MainWindow => main,
  });
  if (notifications) process.once("exit", notifications.close);
  running.push(async () => notifications?.announcements?.close());
  const program = {
    userData,
    mounts: [largeSaves.mount],
    external,
    token: randomBytes(24).toString("hex"),
    version: packageJson.version,
    secureStorage,
    // Shells can take half a second of a busy processor, and nobody asks before the window stands.
    shellEnv,
    fetch,
    backend,
    plovikTuning: surroundings.plovikTuning,
    cliHome: developerSetting("CLI_HOME"),
    center: notifications?.center,
    defaultDataDir: developerSetting("DATA_DIR"),
  };
  const libraries = desktop.createLibraries(program);
  const backups = desktop.createBackups(program, libraries);
  running.push(external.close, libraries.close, () => backups.dispose());
  // Before any setting is read: a restore may have been cut off between two of them.
  await backups.recover().catch((error: unknown) => {
    log(stackOf(error));
    return fail(
      "Kestrilon",
      `数据恢复未完成，原数据已保留。请联系支持后再启动。
The restore did not finish. Your previous data is kept. Contact support before you start again.`,
    );
  });
  desktop.initLocale(userData, developerSetting("LOCALE"));
  setLocaleResolver(desktop.getLocale);

  // The page's first question waits until the library is open.
  const opened = Promise.try(() =>
    libraries.syncLibrary(desktop.currentProfile(userData).id),
  ).catch((error: unknown) => fail(desktop.t("shell.startFailedTitle"), stackOf(error)));
  const links = desktop.outsideLinks({
    token: program.token,
    serverOrigin: () => libraries.current()?.server.origin,
    platform,
    isMuted: developerSetting("OPEN_EXTERNAL") === "none",
  });
  const updater = desktop.createAppUpdater({
    feed: surroundings.updateFeed ?? desktop.makersFeed(development),
    version: program.version,
    development,
    mayQuit: async () =>
      !(await main.holdsUnsent()) && !libraries.hasActiveTasks() && !backups.isBusy,
    restart() {
      // A user who is quitting already gets the new version at the next start.
      if (!closed) process.exitCode = RESTART_CODE;
      void quit();
    },
    broadcast: (channel, payload) => window?.broadcast(channel, payload),
  });
  running.push(updater.close);
  const scriptedFolders = developerSetting("PICK_DIRECTORY");
  const shared = { userData, secureStorage, platform, libraries, links, scriptedFolders };
  const main: MainWindow = new desktop.MainWindow({
    ...shared,
    devAddress: developerSetting("RENDERER_URL") ?? null,
    development,
    answers: () =>
      desktop.bridgeAnswers({
        ...shared,
        largeSaves,
        external,
        backend,
        backups,
        updates: updater.answers,
        notifications,
        window: main,
      }),
    onFocus: notifications?.onFocus,
    onNotice: notifications?.onNotice,
    startBrowser: newBrowser,
    runningCount: libraries.runningCount,
    inMaintenance: libraries.inMaintenance,
    quit: () => void quit(),
  });
  window = main;
  await main.open(browser).catch((error: Error) => fail("Kestrilon", error.message));
  shown.resolve();

  await opened;
  updater.onStarted();
  notifications?.announcements?.start();
  void main.clearHttpCache("启动");
  void desktop
    .removeDeletedProfiles(userData)
    .catch((error: unknown) => log(stackOf(error)))
    .then(() => closeToOthers(userData));
  if (!hasDisplay())
    log(
      `没有显示器,页面在后台运行 · No display, so the page runs unseen. ${libraries.current()?.server.origin}`,
    );
}

/** Finds the browser that serves as the window; without one there is no program. */
async function browserStarter(userData: string): Promise<() => BrowserProcess> {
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
  const deadEnd = await openDeadEnd();
  return () =>
    startBrowser({
      program,
      folder: join(userData, "browser"),
      headless: !hasDisplay(),
      deadEnd,
      title: "Kestrilon",
      background: "#050A16",
      width: 1440,
      height: 900,
    });
}

/** The browser looks after its own folder, and agents after the files that they make for the user. */
async function closeToOthers(userData: string): Promise<void> {
  const { dirs, files, changed, errors } = await hardenTree(userData, ["browser", "workspace"]);
  if (changed || errors)
    log(
      `收紧数据目录权限:改了 ${changed} 项,失败 ${errors} 项(共 ${dirs} 个目录 / ${files} 个文件)`,
    );
}
