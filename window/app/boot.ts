import type { ServerInfo } from "#api";
import { initTheme } from "#window/lib";
import { drawFrame } from "./frame.ts";

const ATTEMPTS = 10;
const PAUSE_MS = 300;

/** The host may still be starting its server: it gets some three seconds. */
export async function fetchServerInfo(): Promise<ServerInfo> {
  let last: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    try {
      return await window.kestrilon.getServerInfo();
    } catch (error) {
      last = error;
      await new Promise((elapsed) => setTimeout(elapsed, PAUSE_MS));
    }
  }
  throw last instanceof Error ? last : new Error(String(last));
}

/** Asks the host for what every screen needs, then draws: the frame at once, the screens when they are loaded. */
export async function boot(mount: HTMLElement): Promise<void> {
  initTheme();
  const screens = import("./screens.tsx");
  const [info, state, locale] = await Promise.all([
    fetchServerInfo(),
    window.kestrilon.getDesktopState(),
    window.kestrilon.getLocale(),
  ]);
  drawFrame(mount);
  const { showScreens } = await screens;
  await showScreens(mount, { info, state, locale });
}
