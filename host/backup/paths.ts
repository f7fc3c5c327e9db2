import { isAbsolute, relative, sep } from "node:path";
import { parse } from "node:path/posix";
import { ensure } from "./error.ts";

export const LONGEST_PATH = 2048;
export const DESKTOP_SETTINGS = "settings/desktop.json";
export const MODEL_SETTINGS = "settings/prefs.json";
/** Stands in a restored profile's folder until the user lets its processing go on. */
export const PAUSE_MARKER = "restore-paused.json";

/** Where a profile's things lie in a backup. */
export function placesOf(profileId: string) {
  const root = `profiles/${profileId}`;
  return {
    root,
    library: `${root}/data/kestrilon.db`,
    blobs: `${root}/data/blobs`,
    chats: `${root}/harness/harness.db`,
    attachments: `${root}/harness/attachments`,
    spill: `${root}/harness/spill`,
    workspace: `${root}/workspace`,
  };
}

/** Whether a path can stand in a backup: on no system does it lead out of the folder that it is unpacked in. */
export function isArchivePath(path: string): boolean {
  return (
    path.length <= LONGEST_PATH &&
    /^(profiles\/[\w-]+\/(data|harness|workspace)|settings)\//.test(path) &&
    // oxlint-disable-next-line no-control-regex -- NUL ends a path
    !/[\\:\0]|(?:^|\/)\.{0,2}(?:\/|$)/.test(path)
  );
}

export function safeArchivePath(path: string): string {
  ensure(isArchivePath(path), "backup_invalid");
  return path;
}

/** What lies in the working folders has names of the user's; all other files have names of ours. */
export const isWorkingFile = (path: string): boolean =>
  /^profiles\/[\w-]+\/workspace\/./s.test(path);

/** "notes.md", or "notes (2).md" where that is taken. */
export function freePath(path: string, isTaken: (path: string) => boolean): string {
  if (!isTaken(path)) return path;
  const { dir, name, ext } = parse(path);
  for (let count = 2; ; count++) {
    const free = `${dir}/${name} (${count})${ext}`;
    if (!isTaken(free)) return free;
  }
}

/** A folder lies inside itself. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The name of a file, whichever system wrote its path. */
export function lastSegment(path: string): string {
  return path.split(/[\\/]/).at(-1)!;
}

/** The path itself and every folder above it. */
export function foldersOf(path: string): string[] {
  return path.split("/").map((_, index, segments) => segments.slice(0, index + 1).join("/"));
}
