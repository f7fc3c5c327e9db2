import { rm } from "node:fs/promises";
import { join } from "node:path";
import { bridge, type BridgeAnswers } from "#api";
import {
  log,
  openWindow,
  PAGE_ADDRESS,
  showTrayIcon,
  stackOf,
  type AppPages,
  type AppWindow,
  type BrowserProcess,
  type Notice,
  type PageListeners,
  type TrayIcon,
} from "#platform";
import { messageOf } from "#text";
import { answerCalls } from "../bridge/bridge-calls.ts";
import type { Libraries } from "../library/libraries.ts";
import type { DesktopStart } from "../start.ts";
import { t } from "../translation.ts";
import { decideClose } from "./close-choice.ts";
import type { OutsideLinks } from "./outside-links.ts";

/** What the window's page reaches, and hears of. */
interface Connections {
  answers: BridgeAnswers;
  links: Pick<OutsideLinks, "openBlocked">;
  libraries: Pick<Libraries, "runningCount" | "inMaintenance">;
  notifications: PageListeners | null;
}

/** The program's one window. On Windows it may close into the tray, and open again later. */
export class MainWindow {
  readonly #start: DesktopStart;
  /** The address at which a development server offers the page, if one does. */
  readonly #devAddress: string | null;
  #connections!: Connections;
  #browser: BrowserProcess | null = null;
  #opening: Promise<AppWindow> | null = null;
  #window: AppWindow | null = null;
  /** What the page showed when the window last closed. */
  #route = "";
  #isQuitting = false;
  #isDeciding = false;
  #trayIcon: TrayIcon | null = null;

  constructor(start: DesktopStart, devAddress: string | null) {
    this.#start = start;
    this.#devAddress = devAddress;
  }

  /** Comes before the first opening. */
  connect(connections: Connections): void {
    this.#connections = connections;
  }

  /** Whether the user is looking at the window. */
  get isFocused(): boolean {
    return this.#window?.isFocused() ?? false;
  }

  /** Sends news to the page, if there is one. */
  readonly broadcast = (channel: string, payload: unknown): void =>
    this.#window?.push(channel, payload);

  /** Whether the page holds anything that the user has not sent; one that can't say may do. */
  async holdsUnsent(): Promise<boolean> {
    return (await this.#window?.holdsUnsent().catch(() => true)) ?? false;
  }

  /** Has the operating system show a notification: through the page, or without one at the tray icon. */
  showNotice(notice: Notice): void {
    (this.#window ?? this.#trayIcon)?.showNotice(notice);
  }

  withdrawNotices(ids: string[]): void {
    this.#window?.withdrawNotices(ids);
  }

  /** Opens the window unless it is open; it takes a browser that was started ahead. */
  open(browser?: BrowserProcess): Promise<AppWindow> {
    return (this.#opening ??= this.#create(browser ?? this.#start.newBrowser()));
  }

  /** Brings the window to the front, out of the tray as well. */
  async raiseWorkspace(): Promise<void> {
    if (this.#isQuitting) throw new Error("The program is quitting");
    await (await this.open()).raise();
  }

  /** Forgets what the browser has kept of the library's answers. Never fails. */
  async clearHttpCache(reason: string): Promise<void> {
    try {
      await this.#window?.clearCache();
      await rm(join(this.#start.userData, "Cache", "Cache_Data"), {
        recursive: true,
        force: true,
      });
      log(`${reason}:已清 HTTP 缓存`);
    } catch (error) {
      log(`${reason}:清 HTTP 缓存失败:${messageOf(error)}`);
    }
  }

  /** From now on no closing is held up, and the tray icon is gone. */
  markQuitting(): void {
    this.#isQuitting = true;
    this.#trayIcon?.remove();
    this.#trayIcon = null;
  }

  readonly close = async (): Promise<void> => {
    this.markQuitting();
    await this.#browser?.close();
  };

  async #create(browser: BrowserProcess): Promise<AppWindow> {
    const { development, surroundings } = this.#start;
    const { platform } = surroundings;
    const { answers, links, libraries, notifications } = this.#connections;
    const pages: AppPages = {
      indexUrl: PAGE_ADDRESS,
      devOrigin: this.#devAddress && new URL(this.#devAddress).origin,
    };
    const hasTray = platform === "win32";
    this.#browser = browser;
    const window = await openWindow(browser, {
      pages,
      route: this.#route,
      pageFolder: join(import.meta.dirname, "../../../dist/window"),
      devTools: development,
      bridge: {
        name: "kestrilon",
        members: bridge,
        values: { platform, closeAction: { available: hasTray } },
        answer: answerCalls(answers, pages, libraries.inMaintenance),
      },
      onRefused: links.openBlocked,
      onFocus: notifications?.onFocus,
      onNotice: notifications?.onNotice,
      ...(hasTray && { onCloseRequest: () => void this.#closeRequested() }),
    });
    this.#window = window;
    void window.closed.then(() => {
      this.#route = window.route();
      this.#window = this.#opening = this.#browser = null;
      // A page that nobody has touched can't hold up its closing: the question then comes afterwards.
      return hasTray ? this.#closeRequested() : this.#start.lifetime.quit();
    });
    return window;
  }

  async #closeRequested(): Promise<void> {
    if (this.#isQuitting || this.#isDeciding) return;
    this.#isDeciding = true;
    const { userData, lifetime } = this.#start;
    try {
      const action = await decideClose(userData, this.#connections.libraries.runningCount).catch(
        (error: unknown) => {
          log(stackOf(error));
          return "cancel" as const;
        },
      );
      if (this.#isQuitting) return;
      if (action === "quit") void lifetime.quit();
      else if (action === "tray") await this.#hide();
      else await this.open();
    } catch (error) {
      this.#lose(error);
    } finally {
      this.#isDeciding = false;
    }
  }

  /** Closing the browser would lose what the user has not sent yet: such a window is minimised. */
  async #hide(): Promise<void> {
    const show = () => void this.raiseWorkspace().catch((error: unknown) => this.#lose(error));
    this.#trayIcon ??= showTrayIcon({
      texts: { tooltip: t("tray.tooltip"), open: t("tray.open"), quit: t("tray.quit") },
      onOpen: show,
      onQuit: () => void this.#start.lifetime.quit(),
      onNotice: (id) => this.#connections.notifications?.onNotice?.({ id, type: "click" }),
      onLost: () => {
        this.#trayIcon = null;
        show();
      },
    });
    if (await this.holdsUnsent()) await this.#window?.minimize();
    else await this.#browser?.close();
  }

  /** Without a window that works, nobody could reach the program or end it. */
  #lose(error: unknown): void {
    log(stackOf(error));
    if (!this.#window) void this.#start.lifetime.quit();
  }
}
