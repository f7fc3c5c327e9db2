import type { AvailableUpdate, UpdateState } from "#api";
import type { HostTexts } from "#catalogue";
import { log } from "#platform";
import { messageOf } from "#text";
import type { Release } from "./description.ts";
import type { UpdateFeed } from "./feed.ts";
import { compareVersions } from "./versions.js";

/** Checks that are not forced ask the feed at most once in this many ms. */
const MIN_CHECK_INTERVAL_MS = 600_000;

interface UpdaterOptions {
  t: HostTexts;
  feed: Omit<UpdateFeed, "close">;
  currentVersion: string;
  /** Whether a release that has just been downloaded may be installed without asking. */
  autoInstall: () => Promise<boolean>;
  /** Quits, to come back as the installed release. */
  restart: () => void;
  onChange: (state: UpdateState) => void;
}

export type Updater = ReturnType<typeof createUpdater>;

export const idleUpdateState = (current: string): UpdateState => ({
  current,
  checkError: null,
  available: null,
  downloading: null,
  downloaded: false,
  error: null,
});

function releaseNotesText(notes: Release["releaseNotes"] = ""): string {
  if (typeof notes === "string") return notes.trim();
  return notes
    .map(({ version = "", note = "" }) => `${version}\n${note}`.trim())
    .filter(Boolean)
    .join("\n\n");
}

function pickUpdate(
  { version, releaseDate = "", releaseNotes }: Release,
  current: string,
): AvailableUpdate | null {
  if (compareVersions(version, current) <= 0) return null;
  return { current, version, publishedAt: releaseDate, notes: releaseNotesText(releaseNotes) };
}

/** Knows whether there is a newer version and how far it has come, and tells every change. */
export function createUpdater({
  t,
  feed,
  currentVersion,
  autoInstall,
  restart,
  onChange,
}: UpdaterOptions) {
  let state = idleUpdateState(currentVersion);
  /** What the feed says of the available update. */
  let release: Release | undefined;
  let lastCheck = -Infinity;
  let checking: Promise<UpdateState> | undefined;
  let downloading: Promise<void> | undefined;

  function update(change: Partial<UpdateState>): void {
    state = { ...state, ...change };
    onChange(state);
  }

  function adopt(latest: Release): Partial<UpdateState> {
    // Otherwise the newer release would count as downloaded when the running download ends.
    if (state.downloading) return {};
    const available = pickUpdate(latest, currentVersion);
    release = available ? latest : undefined;
    const isSame = available && available.version === state.available?.version;
    return isSame ? { available } : { available, downloaded: false, error: null };
  }

  async function askFeed(): Promise<UpdateState> {
    try {
      update({ ...adopt(await feed.check()), checkError: null });
    } catch (error) {
      log(`查更新失败:${messageOf(error)}`);
      update({ checkError: messageOf(error) });
    }
    lastCheck = performance.now();
    return state;
  }

  function install(): void {
    if (!state.downloaded) throw new Error(t("updater.notDownloaded"));
    update({ error: null });
    try {
      feed.install();
      restart();
    } catch (error) {
      update({ error: t("updater.installFailed", { why: messageOf(error) }) });
    }
  }

  async function fetchRelease(wanted: Release): Promise<void> {
    const total = wanted.archive.size;
    update({ downloading: { received: 0, total: 0 }, error: null });
    try {
      await feed.download(wanted, (received) => update({ downloading: { received, total } }));
    } catch (cause) {
      update({ downloading: null, error: messageOf(cause) });
      throw new Error(t("updater.downloadFailed", { why: messageOf(cause) }), { cause });
    }
    update({ downloading: null, downloaded: true });
  }

  async function downloadAndInstall(): Promise<void> {
    if (!release) throw new Error(t("updater.nothingToDownload"));
    if (!state.downloaded) await fetchRelease(release);
    if (await autoInstall()) install();
  }

  return {
    state: () => state,
    /** Never fails: a failure is part of the state. */
    async check(force = false): Promise<UpdateState> {
      if (!checking && !force && performance.now() - lastCheck < MIN_CHECK_INTERVAL_MS)
        return state;
      return (checking ??= askFeed().finally(() => (checking = undefined)));
    },
    download: () => (downloading ??= downloadAndInstall().finally(() => (downloading = undefined))),
    install,
  };
}
