// What the host and the start script both know of installed releases. Plain JavaScript: the start
// script runs on whatever Node the machine has.
import { existsSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";

/** The exit code with which the host asks to be started again, as the newest release. */
export const RESTART_CODE = 75;
/** Tells a release's start script and the host where the releases lie. */
export const RELEASES_SWITCH = "--releases-folder=";
/** Tells a release's start script to install its packages and build its page, and no more. */
export const PREPARE_SWITCH = "--prepare";
/** In the releases' folder: names the installed ones. */
export const INSTALLED_FILE = "installed.json";
/** In a release's folder: its window has stood at least once. */
export const PROVEN_FILE = "dist/has-started";

/**
 * The installed releases whose folders are there, the newest first. A damaged list names none.
 * @param {string} releasesFolder
 * @returns {{ version: string, name: string, folder: string }[]}
 */
export function installedReleases(releasesFolder) {
  try {
    /** @type {{ version: string, name: string }[]} */
    const named = JSON.parse(readFileSync(join(releasesFolder, INSTALLED_FILE), "utf8"));
    return named
      .map(({ version, name }) => ({
        version: version.trim(),
        name,
        folder: join(releasesFolder, basename(name)),
      }))
      .filter(({ folder }) => existsSync(folder));
  } catch {
    return [];
  }
}
