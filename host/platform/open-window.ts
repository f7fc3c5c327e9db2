import type { AppPages } from "./app-pages.ts";
import type { BrowserProcess } from "./browser-process.ts";
import { BrowserGoneError } from "./devtools.ts";
import {
  openBridge,
  type BridgeOptions,
  type PageBridge,
  type PageListeners,
} from "./page-bridge.ts";
import { holdClosing } from "./page-closing.ts";
import { guardNavigation, type RefusedAs } from "./page-navigation.ts";
import { firstPage } from "./page.ts";

export interface WindowOptions extends PageListeners {
  pages: AppPages;
  /** The part of the address behind the page, from its "#" on. */
  route?: string;
  /** The folder of the built page. */
  pageFolder: string;
  /** Whether the browser's developer tools may be opened. */
  devTools: boolean;
  bridge: BridgeOptions;
  /** Hears of every address that the window refused to show. */
  onRefused: (address: string, how: RefusedAs) => void;
  /** When given, the user's closing of the window is held up and reported here, where the browser allows. */
  onCloseRequest?: () => void;
}

export interface AppWindow extends PageBridge {
  /** Brings the window to the front, out of the task bar as well. */
  raise: () => Promise<void>;
  minimize: () => Promise<void>;
  /** What the page shows, as `WindowOptions.route` takes it. */
  route: () => string;
  /** Whether the page has marked anything with `data-unsent`: it would be lost with the page. */
  holdsUnsent: () => Promise<boolean>;
  clearCache: () => Promise<void>;
  /** Settles when the window is gone, by whatever hand. */
  closed: Promise<void>;
}

/**
 * Turns a browser that has just been started into the program's one window. Fails with a BrowserGoneError
 * when the user closes it meanwhile.
 */
export async function openWindow(
  browser: BrowserProcess,
  options: WindowOptions,
): Promise<AppWindow> {
  const { devTools } = browser;
  const taken = firstPage(devTools);
  // A closed window loses its page first, and its browser some time later.
  const closed = new Promise<never>((_, reject) => {
    const fail = () => reject(new BrowserGoneError());
    devTools.on("Target.detachedFromTarget", fail);
    void browser.ended.then(fail);
  });
  const first = Promise.race([taken, closed]);
  first.catch(() => {}); // When the browser has failed, only the next line says why.
  await browser.answers;
  const page = await first;
  const call = <Method extends string>(method: Method, params: object = {}) =>
    devTools.send(method, params, page.session);
  const { origin } = new URL(options.pages.indexUrl);

  // All calls are sent without waiting for answers, since each would delay the window. The browser carries
  // them out in this order.
  const bridging = openBridge(page, options.bridge, options, (url) =>
    options.onRefused(url, "new window"),
  );
  const scripts = Promise.all([
    bridging,
    options.onCloseRequest && holdClosing(page, options.onCloseRequest),
  ]);
  const navigation = guardNavigation(
    page,
    options.pages,
    options.pageFolder,
    options.onRefused,
    scripts,
  );
  // "Network.enable" is no part of this: with it the browser notes every request until the page is loaded anew.
  const settings = [
    call("Page.enable"),
    call("Emulation.setDefaultBackgroundColorOverride", {
      color: colour(browser.options.background),
    }),
    // The page may reach the library's server on this computer; browsers know it by either name.
    ...["loopback-network", "local-network-access", "notifications", "clipboard-write"].map(
      (name) =>
        devTools
          .send("Browser.setPermission", { permission: { name }, setting: "granted", origin })
          .catch(() => {}),
    ),
    devTools.send("Target.setDiscoverTargets", { discover: true }),
  ];
  const shown = navigation.show(options.route);
  // A page that was created after the host had attached waits for this.
  void call("Runtime.runIfWaitingForDebugger").catch(() => {});
  const opened = Promise.all([bridging, scripts, navigation.guarded, shown, ...settings]);
  const [bridge] = await Promise.race([opened, closed]);

  devTools.on("Target.targetDestroyed", ({ targetId }) => {
    if (targetId === page.frame) void browser.close(); // On macOS a browser outlives its last window.
  });
  for (const name of ["Target.targetCreated", "Target.targetInfoChanged"] as const)
    devTools.on(name, ({ targetInfo: { targetId, url } }) => {
      if (options.devTools || !url.startsWith("devtools://")) return;
      devTools.send("Target.closeTarget", { targetId }).catch(() => {});
    });

  const systemWindow = () => devTools.send("Browser.getWindowForTarget", { targetId: page.frame });
  const setState = (windowId: number, windowState: string) =>
    devTools.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  return {
    ...bridge,
    route: navigation.route,
    async raise() {
      const { windowId, bounds } = await systemWindow();
      if (bounds.windowState === "minimized") await setState(windowId, "normal");
      await call("Page.bringToFront");
    },
    async minimize() {
      await setState((await systemWindow()).windowId, "minimized");
    },
    async holdsUnsent() {
      const expression = `document.querySelector("[data-unsent]") !== null`;
      return (await call("Runtime.evaluate", { expression })).result.value === true;
    },
    async clearCache() {
      await call("Network.clearBrowserCache");
      await call("Storage.clearDataForOrigin", { origin, storageTypes: "cache_storage" });
    },
    closed: browser.ended,
  };
}

function colour(hex: string): object {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return { r, g, b, a: 1 };
}
