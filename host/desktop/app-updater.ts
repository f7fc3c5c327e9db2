import { bridge, UPDATE_FEED, type BridgeAnswers } from "#api";
import {
  createUpdater,
  idleUpdateState,
  markProven,
  openFeed,
  RELEASES_SWITCH,
  type FeedSettings,
  type Updater,
} from "#updates";
import { t } from "./translation.ts";
import type { MainWindow } from "./window/main-window.ts";

/** The first check comes this many ms after the start. */
const FIRST_CHECK_MS = 5000;

export type UpdateAnswers = Pick<
  BridgeAnswers,
  "checkForUpdate" | "downloadUpdate" | "installUpdate"
>;

/** Only the start script names it, and only the start script can start the program again. */
const releasesFolder = () =>
  process.argv.findLast((word) => word.startsWith(RELEASES_SWITCH))?.slice(RELEASES_SWITCH.length);

/** The maker's feed; null when whoever published the program has named none. */
export function makersFeed(development: boolean): FeedSettings | null {
  const url = development ? process.env["KESTRILON_UPDATE_URL"] : UPDATE_FEED.url;
  const [{ publicKey }, folder] = [UPDATE_FEED, releasesFolder()];
  return url && publicKey && folder ? { url, publicKey, releasesFolder: folder } : null;
}

interface AppUpdaterOptions {
  feed: FeedSettings | null;
  version: string;
  development: boolean;
  /** Whether quitting now would cut off no work, and lose nothing that the user has not sent yet. */
  mayQuit: () => Promise<boolean>;
  restart: () => void;
  broadcast: MainWindow["broadcast"];
}

/** The program's updates, as its window and its start and stop need them. */
export function createAppUpdater({
  version,
  development,
  mayQuit,
  restart,
  broadcast,
  ...options
}: AppUpdaterOptions) {
  const feed = options.feed && openFeed(options.feed);
  const updater =
    feed &&
    createUpdater({
      t,
      feed,
      currentVersion: version,
      autoInstall: async () => !development && (await mayQuit()),
      restart,
      onChange: (state) => broadcast(bridge.onUpdateState.channel, state),
    });

  function present(): Updater {
    if (!updater) throw new Error(t("shell.noUpdateChannel"));
    return updater;
  }

  return {
    answers: {
      checkForUpdate: (force) => updater?.check(force === true) ?? idleUpdateState(version),
      downloadUpdate: () => present().download(),
      installUpdate: () => present().install(),
    } satisfies UpdateAnswers,
    /** The window stands, with its library. */
    onStarted(): void {
      const folder = releasesFolder();
      if (folder) markProven(folder);
      setTimeout(() => void updater?.check(), FIRST_CHECK_MS).unref();
    },
    close: async (): Promise<void> => feed?.close(),
  };
}
