import { join } from "node:path";
import { bridge, type BridgeAnswers } from "#api";
import {
  externalTarget,
  openExternal,
  openWindow,
  log,
  type AppPages,
  type AppWindow,
  type BrowserProcess,
  type RefusedAs,
} from "#platform";
import { messageOf } from "#text";
import { answerCalls } from "./bridge/bridge-calls.ts";

const WORDS: Record<RefusedAs, string> = {
  navigation: "导航",
  redirect: "重定向",
  "new window": "新窗口",
};

// No server answers at this address: the host itself gives the page to its window.
const ORIGIN = "http://kestrilon.localhost";

/** A web address that the window refused opens in the user's browser; a redirect opens nowhere. */
function openBlocked(address: string, how: RefusedAs, development: boolean): void {
  const opens = how !== "redirect" && !address.startsWith(`${ORIGIN}/`);
  const target = opens ? externalTarget(address) : null;
  log(`拦下${WORDS[how]}:${target ?? address.slice(0, 200)}${target ? "(交给系统浏览器)" : ""}`);
  if (!target) return;
  if (development && process.env["KESTRILON_OPEN_EXTERNAL"] === "none")
    log(`(不开浏览器)${target}`);
  else openExternal(target).catch((error: unknown) => log(`系统浏览器打不开:${messageOf(error)}`));
}

interface MainWindowOptions {
  /** Serves as the window. */
  browser: BrowserProcess;
  /** The address at which a development server offers the page, if one does. */
  devAddress: string | null;
  development: boolean;
  answers: BridgeAnswers;
}

/** Opens the program's window on its page. */
export function createWindow(options: MainWindowOptions): Promise<AppWindow> {
  const pages: AppPages = {
    indexUrl: `${ORIGIN}/index.html`,
    devOrigin: options.devAddress && new URL(options.devAddress).origin,
  };
  return openWindow(options.browser, {
    pages,
    pageFolder: join(import.meta.dirname, "../../dist/window"),
    devTools: options.development,
    bridge: {
      name: "kestrilon",
      members: bridge,
      values: { platform: process.platform },
      answer: answerCalls(options.answers, pages),
    },
    onRefused: (address, how) => openBlocked(address, how, options.development),
  });
}
