/*
 * Reads the two settings files in the user's data folder and picks what a backup may carry. Both
 * functions name the keys they take, so anything else in a file stays behind. `gather` writes the
 * results into the stage and notes an issue when endpoints were left out.
 */
import { join } from "node:path";
import type { BackupTheme } from "#api";
import { readTextIfPresent } from "#disk";
import { CustomEndpoint } from "#harness";
import { isObject, parseObject } from "#text";
import { ensure } from "../error.ts";

/** A file of settings; one that is missing is an empty one. */
export function readSettings(path: string): Record<string, unknown> {
  // Only a missing file counts as empty; one whose text gives no object fails with
  // "backup_invalid".
  const settings = parseObject(readTextIfPresent(path) ?? "{}");
  ensure(settings, "backup_invalid");
  return settings;
}

export const desktopFileOf = (userData: string) => join(userData, "desktop.json");
export const prefsFileOf = (userData: string) => join(userData, "harness", "prefs.json");

/** What is the user's, not the machine's. */
export function portableDesktop(userData: string, theme: BackupTheme | undefined) {
  const { identity, locale, purpose } = readSettings(desktopFileOf(userData));
  const own = isObject(identity)
    ? { name: identity["name"], avatar: identity["avatar"] }
    : undefined;
  return { identity: own, locale, purpose, theme };
}

/** The choice of models, without the endpoints whose address may carry a secret. */
export function portablePrefs(userData: string) {
  const stored = readSettings(prefsFileOf(userData));
  const { defaultModel = null, defaultThinkingOptionId = null } = stored;
  const all: unknown[] = Array.isArray(stored["endpoints"]) ? stored["endpoints"] : [];
  const endpoints = all
    .flatMap((endpoint) => CustomEndpoint.safeParse(endpoint).data ?? [])
    .filter(({ baseUrl }) => {
      // A user name, a password or a query in the address drops the whole endpoint, not just that
      // part.
      const { username, password, search } = new URL(baseUrl);
      return !username && !password && !search;
    });
  const prefs = { defaultModel, defaultThinkingOptionId, endpoints };
  // With three stored endpoints and one dropped, 2 === 3 makes this false. A value that is no list
  // counts as zero endpoints and stays whole.
  return { prefs, isWhole: endpoints.length === all.length };
}
