import type { DesktopState, ServerInfo } from "#api";
import { loadTexts } from "#catalogue";
import { messageOf } from "#text";
import { initTheme, pause } from "#window/lib";
import { drawFrame, drawNotice } from "./frame.ts";

const ATTEMPTS = 10;
const PAUSE_MS = 300;

/** The host may still be starting its server: it gets some three seconds. */
export async function fetchServerInfo(): Promise<ServerInfo> {
  let last: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    try {
      return await window.kestrilon.getServerInfo();
    } catch (error) {
      if (isBusy(error)) throw error;
      last = error;
      await pause(PAUSE_MS);
    }
  }
  throw last instanceof Error ? last : new Error(String(last));
}

/** A first run begins with the guide: that is requested at once, and no workspace shows before it. */
async function fetchDesktopState(mount: HTMLElement): Promise<DesktopState> {
  const state = await window.kestrilon.getDesktopState();
  if (state.onboardedAt === null) {
    mount.replaceChildren();
    await import("#window/features/onboarding");
  }
  return state;
}

function askHost(mount: HTMLElement) {
  const language = window.kestrilon.getLocale();
  return Promise.all([
    fetchServerInfo(),
    fetchDesktopState(mount),
    language,
    language.then(loadTexts),
  ]);
}

const isBusy = (error: unknown) => messageOf(error) === "backup_busy";

/** A window that loads during a backup or a restore says so, and waits for its end. */
async function onceFree<Answer>(mount: HTMLElement, ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      if (!isBusy(error)) throw error;
    }
    // The host can't be asked for its language during a backup or a restore.
    const texts = await loadTexts(navigator.language.startsWith("zh") ? "zh" : "en");
    drawNotice(mount, texts.settings.backup.errors.backup_busy);
    await pause(1000);
  }
}

/** Draws the frame at once, and the screens when they are loaded and the host has told what all of them need. */
export async function boot(mount: HTMLElement): Promise<void> {
  initTheme();
  drawFrame(mount);
  const screens = import("./screens.tsx");
  const [info, state, locale, texts] = await onceFree(mount, () => askHost(mount));
  const { showScreens } = await screens;
  await showScreens(mount, { info, state, locale, texts });
}
