import { basename, dirname } from "node:path/posix";
import { safeFilename } from "#sessions";
import type { BackupManifest } from "../manifest.ts";
import { freePath, isWorkingFile } from "../paths.ts";

/**
 * Gives working files and their folders the names that they had, or the nearest that this system can hold beside
 * the others, so that one of them doesn't fail the whole restore. The other files have names of ours.
 */
export function setLocalNames(manifest: BackupManifest, platform: NodeJS.Platform): void {
  const places = new Map<string, string>();
  const taken = new Set<string>();
  const keyOf = platform === "linux" ? (path: string) => path : foldedPath;
  function placeOf(path: string): string {
    if (!isWorkingFile(path)) return path;
    const known = places.get(path);
    if (known) return known;
    const name = localName(manifest.names[path] ?? basename(path), platform);
    const place = freePath(`${placeOf(dirname(path))}/${name}`, (each) => taken.has(keyOf(each)));
    taken.add(keyOf(place));
    places.set(path, place);
    return place;
  }
  manifest.directories = manifest.directories.map(placeOf);
  for (const entry of manifest.entries) entry.path = placeOf(entry.path);
}

/** The same for all names that Windows or a Mac may take for one, such as "straße" and "STRASSE", or both forms of "ü". */
const foldedPath = (path: string) => path.normalize("NFD").toLowerCase().toUpperCase();

/** What Windows doesn't allow in a name: these characters, a dot or space at the end, and device names. */
const NOT_ON_WINDOWS =
  // oxlint-disable-next-line no-control-regex -- control characters are among them
  /[<>:"\\|?*\u0001-\u001f]|[. ]$|^(?=(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$))./gi;

const encoded = (character: string) => `%${Buffer.from(character).toString("hex").toUpperCase()}`;

const LONGEST_NAME = 255;

function localName(name: string, platform: NodeJS.Platform): string {
  const allowed = platform === "win32" ? name.replace(NOT_ON_WINDOWS, encoded) : name;
  // Linux counts bytes, and a Chinese character has three; Windows and Macs count characters.
  const length = platform === "linux" ? Buffer.byteLength(allowed) : allowed.length;
  return length <= LONGEST_NAME ? allowed : localName(safeFilename(name), platform);
}
