import { homedir } from "node:os";
import { SUPPORT_MAILTO, type BridgeAnswers } from "#api";
import { isDesktopLocale } from "#catalogue";
import { externalTarget, openExternal } from "#platform";
import { readDesktopState } from "../desktop-state.ts";
import type { Libraries } from "../library/libraries.ts";
import type { ProgramRun } from "../library/library-options.ts";
import { readProfiles } from "../profiles.ts";
import { getDesktopLocale, setLocale } from "../translation.ts";

/** What the host does for each request of the window. */
export function bridgeAnswers(
  { userData, secureStorage }: Pick<ProgramRun, "userData" | "secureStorage">,
  libraries: Libraries,
): BridgeAnswers {
  return {
    async getServerInfo() {
      await libraries.settled();
      const server = libraries.current()?.server;
      if (!server) throw new Error("local server 尚未启动");
      return { origin: server.origin, token: server.token, home: homedir() };
    },
    async openExternal(url) {
      const web = typeof url === "string" ? externalTarget(url) : null;
      const address = url === SUPPORT_MAILTO ? SUPPORT_MAILTO : web;
      if (!address) throw new Error("不支持此外部链接");
      await openExternal(address);
    },
    getDesktopState: () => readDesktopState(userData),
    getLocale: getDesktopLocale,
    setLocale(locale) {
      if (!isDesktopLocale(locale)) throw new Error(`Unknown language: ${String(locale)}`);
      return setLocale(userData, locale);
    },
    profiles: {
      list: () => readProfiles(userData),
    },
    secureStorage: {
      status: secureStorage.status,
    },
  };
}
