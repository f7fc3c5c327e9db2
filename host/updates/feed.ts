import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { replaceFile } from "#disk";
import { DESCRIPTION_FILE, digestOf, readDescription, type Release } from "./description.ts";
import { fetchLimited } from "./fetch-limited.ts";
import { INSTALLED_FILE, installedReleases, PREPARE_SWITCH, PROVEN_FILE } from "./installed.js";
import { unpack } from "./unpack.ts";

/** The longest description that is read, in bytes. */
const DESCRIPTION_LIMIT = 2 ** 18;
/** A release that isn't prepared after this many ms is given up. */
const PREPARE_LIMIT_MS = 3_600_000;
/** The folder of the program that is running: the user's own, or an installed release. */
const RUNNING_FOLDER = join(import.meta.dirname, "../..");

export interface FeedSettings {
  /** The feed's folder on a web server. */
  url: string;
  /** Only what its private half has signed is believed. */
  publicKey: string;
  /** Where releases are unpacked, and where the start script looks for them. */
  releasesFolder: string;
}

export type UpdateFeed = ReturnType<typeof openFeed>;

/** Tells the start script that this release works: it is no longer set aside when a start fails. */
export function markProven(releasesFolder: string): void {
  const running = installedReleases(releasesFolder).find(
    ({ name }) => name === basename(RUNNING_FOLDER),
  );
  if (running) replaceFile(join(running.folder, PROVEN_FILE), "");
}

/** Has a release install its packages and build its page, by its own script. */
async function prepare(folder: string, signal: AbortSignal): Promise<void> {
  const options = {
    cwd: folder,
    signal,
    timeout: PREPARE_LIMIT_MS,
    maxBuffer: 2 ** 26,
    windowsHide: true,
  };
  await promisify(execFile)(process.execPath, ["scripts/start.mjs", PREPARE_SWITCH], options).catch(
    (cause: Error & { stderr?: string }) => {
      throw new Error(
        `The release could not be prepared: ${(cause.stderr || cause.message).trim().slice(0, 300)}`,
        { cause },
      );
    },
  );
}

/** Reads a feed, and puts its release beside the running program, never over it. */
export function openFeed({ url, publicKey, releasesFolder }: FeedSettings) {
  const root = url.endsWith("/") ? url : `${url}/`;
  const life = new AbortController();
  const { signal } = life;
  let downloaded: { version: string; name: string } | undefined;

  /** Removes old releases and unfinished folders. What can't be removed now goes the next time. */
  async function tidy(): Promise<void> {
    const kept = new Set([
      INSTALLED_FILE,
      basename(RUNNING_FOLDER),
      ...installedReleases(releasesFolder).map(({ name }) => name),
    ]);
    for (const name of await readdir(releasesFolder).catch(() => []))
      if (!kept.has(name))
        await rm(join(releasesFolder, name), { recursive: true, force: true }).catch(() => {});
  }
  const tidied = tidy();

  return {
    /** The newest release that the maker has signed. */
    async check(): Promise<Release> {
      const text = await fetchLimited(new URL(DESCRIPTION_FILE, root), {
        maxBytes: DESCRIPTION_LIMIT,
        signal,
      });
      return readDescription(text.toString(), publicKey);
    },

    /** Fetches, checks, unpacks and prepares a release. After a failure nothing of it is left. */
    async download(
      { version, archive }: Release,
      onProgress: (received: number) => void,
    ): Promise<void> {
      downloaded = undefined;
      await tidied;
      await tidy();
      const bytes = await fetchLimited(new URL(archive.name, root), {
        maxBytes: archive.size,
        signal,
        onProgress,
      });
      if (bytes.length !== archive.size || digestOf(bytes) !== archive.sha512)
        throw new Error("The archive is not the one that the maker has signed");
      const name = `release-${randomBytes(4).toString("hex")}`;
      try {
        await unpack(bytes, join(releasesFolder, name));
        await prepare(join(releasesFolder, name), signal);
      } catch (error) {
        await tidy();
        throw error;
      }
      downloaded = { version, name };
    },

    /** Names the downloaded release for the next start, with the one before it to fall back on. */
    install(): void {
      if (!downloaded || !existsSync(join(releasesFolder, downloaded.name)))
        throw new Error("The downloaded release is gone");
      const before = installedReleases(releasesFolder).filter(
        ({ name }) => name !== downloaded?.name,
      );
      const named = [downloaded, ...before.slice(0, 1)].map(({ version, name }) => ({
        version,
        name,
      }));
      replaceFile(join(releasesFolder, INSTALLED_FILE), JSON.stringify(named));
    },

    close: () => life.abort(),
  };
}
