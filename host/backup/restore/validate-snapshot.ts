import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { storedFilename } from "#sessions";
import type { SqlDatabase } from "#store";
import {
  attachmentsOf,
  countRows,
  IS_ID,
  originalsOf,
  reading,
  validateDatabase,
} from "../databases.ts";
import type { DatabaseKind } from "../databases.ts";
import { ensure, failingAs } from "../error.ts";
import type { BackupManifest } from "../manifest.ts";
import { DESKTOP_SETTINGS, foldersOf, lastSegment, MODEL_SETTINGS, placesOf } from "../paths.ts";

const OF_PROFILE = /^profiles\/([\w-]+)\/(.+)$/s;
const FOLDER = /^(workspace|harness\/(attachments|spill))\/./s;
const DATABASE = /^(data\/kestrilon|harness\/harness)\.db$/;
const ORIGINAL = /^data\/blobs\/(?!.*\.transcription\.json$)/s;

/** Whether an unpacked backup holds only what a backup may, and all that its databases refer to. */
export async function validateSnapshot(stage: string, manifest: BackupManifest): Promise<void> {
  const files = new Set(manifest.entries.map(({ path }) => path));
  checkPaths(manifest, files);
  const excused = new Set(manifest.issues.map(({ path }) => path));
  const isAccounted = (path: string) =>
    files.has(path) || foldersOf(path).some((at) => excused.has(at));

  const databases: { path: string; kind: DatabaseKind }[] = [];
  async function check(path: string, kind: DatabaseKind, more: Parameters<typeof reading>[1]) {
    if (!files.has(path)) return;
    databases.push({ path: join(stage, path), kind });
    await validateDatabase(join(stage, path), kind);
    await failingAs("backup_corrupt", () => reading(join(stage, path), more));
  }

  for (const { id: profileId } of manifest.profiles) {
    const { library, blobs, chats, attachments } = placesOf(profileId);
    await check(library, "memory", (db) => {
      requireObedient(db);
      for (const { uri } of originalsOf(db)) {
        const isExcused = [uri, lastSegment(uri)].some((name) => excused.has(`${blobs}/${name}`));
        ensure(files.has(`${blobs}/${uri}`) || isExcused, "backup_corrupt");
      }
    });
    await check(chats, "sessions", (db) => {
      for (const { sessionId, id, name } of attachmentsOf(db)) {
        if (name === null) continue;
        ensure(IS_ID.test(id), "backup_invalid");
        const folder = `${attachments}/${sessionId}/${id}`;
        const filename = storedFilename(name, (each) => isAccounted(`${folder}/${each}`));
        const needed = [`${folder}/${filename}`, `${folder}/meta.json`];
        ensure(needed.every(isAccounted), "backup_corrupt");
      }
    });
  }
  ensure(isDeepStrictEqual(countRows(databases), manifest.counts), "backup_corrupt");
}

/**
 * Refuses what ours have not: a view in place of a table, which no list could be read from or written to, and
 * tables with an ON CONFLICT clause, which could silently drop changes.
 */
function requireObedient(db: SqlDatabase): void {
  const definitions = db.prepare("SELECT type, sql FROM sqlite_schema WHERE sql IS NOT NULL");
  const isForged = definitions
    .values()
    .some(([type, sql]) => type === "view" || /\bconflict\b/i.test(String(sql)));
  ensure(!isForged, "backup_invalid");
}

function checkPaths(
  { profiles, locations, directories }: BackupManifest,
  files: Set<string>,
): void {
  const ids = new Set(profiles.map(({ id }) => id));
  const located = new Set(Object.keys(locations));
  const settings = new Set([DESKTOP_SETTINGS, MODEL_SETTINGS]);
  const fits = (path: string, ...forms: RegExp[]) => {
    const [, id = "", rest = ""] = OF_PROFILE.exec(path) ?? [];
    return ids.has(id) && forms.some((form) => form.test(rest));
  };
  const isSound =
    settings.isSubsetOf(files) &&
    ids.size === profiles.length &&
    ids.isSubsetOf(located) &&
    directories.every((path) => fits(path, FOLDER)) &&
    files.values().every((path) => settings.has(path) || fits(path, FOLDER, DATABASE, ORIGINAL));
  ensure(isSound, "backup_invalid");
}
