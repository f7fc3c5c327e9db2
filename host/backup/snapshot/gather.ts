/*
 * Brings everything a backup needs into a stage, in two steps: workspaces are copied ahead while
 * the library is open, and the rest follows once it is closed. For each profile the library's
 * database is copied and read first, because it names the originals, then the chat database, which
 * names attachments and spill folders. Databases are copied at once, while other files are first
 * registered in one shared collection and copied together at the end. Files that are missing or do
 * not fit become issues in the result, whereas a database that cannot be copied or read ends the
 * whole gathering.
 */
import { constants, copyFileSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative, resolve, sep } from "node:path";
import { BackupProfile, type BackupIssue, type BackupTheme } from "#api";
import { mkdirPrivate, removeSyncWhenFree, writeFilePrivate } from "#disk";
import { storedFilename } from "#sessions";
import type { SqlDatabase } from "#store";
import { parseObject } from "#text";
import {
  attachmentsOf,
  changing,
  IS_ID,
  originalsOf,
  requireKind,
  sessionIdsOf,
} from "../databases.ts";
import type { Attached, DatabaseKind } from "../databases.ts";
import { BackupError, backupCodeOf, ensure } from "../error.ts";
import { MEBIBYTE, realPath, requireSpace } from "../files.ts";
import type { BackupLayout, ProfileLayout } from "../layout.ts";
import { DESKTOP_SETTINGS, isInside, lastSegment, MODEL_SETTINGS, placesOf } from "../paths.ts";
import { Collection, look, type Copied } from "./collection.ts";
import { portableDesktop, portablePrefs } from "./settings.ts";

/** The plain copies in a stage, before anything is checked or measured. */
export type Gathered = {
  layout: BackupLayout;
  files: string[];
  directories: string[];
  names: Record<string, string>;
  issues: BackupIssue[];
  /** Each lies at `rawCopyOf` its path. */
  databases: { path: string; kind: DatabaseKind }[];
};

/**
 * The path "a/b.db" gives "a/b.db.raw" in the stage, which leaves "a/b.db" free for the compacted
 * copy.
 */
export const rawCopyOf = (stage: string, path: string) => join(stage, `${path}.raw`);

/**
 * Copies the working files while the library is still open: there may be 100,000 of them. What changes until it is
 * closed is copied again, and so is everything if something is in the way; `gather` tells what.
 */
export function copyAhead({ profiles }: BackupLayout, stage: string, latest?: number): Copied {
  const collection = new Collection();
  try {
    for (const { id, workspace } of profiles) collection.tree(workspace, placesOf(id).workspace);
    // The trees have to be registered first: only then is the number of bytes known, and space is
    // asked for before anything is copied.
    requireSpace(stage, collection.bytesToCopy + MEBIBYTE);
    return collection.copyAhead(stage, latest);
  } catch {
    // What was copied so far is removed and an empty map returned, so `gather` starts as if
    // nothing had been copied ahead. A failure here therefore never fails the backup by itself.
    removeSyncWhenFree(join(stage, "profiles"));
    return new Map();
  }
}

/** All that must be done while the library is closed: plain copies, and a look that nothing changed meanwhile. */
export function gather(
  layout: BackupLayout,
  stage: string,
  ahead: Copied,
  theme?: BackupTheme,
): Gathered {
  const gathering = new Gathering(stage, ahead);
  const { collection, databases } = gathering;
  for (const profile of layout.profiles) gathering.profile(profile);
  // The raw databases are already in the stage by now, so their sum stands for the compacted
  // copies still to come. With 50 MiB of files and 400 MiB of databases, 451 MiB must be free.
  requireSpace(stage, collection.bytesToCopy + gathering.databaseBytes + MEBIBYTE);

  const { prefs, isWhole } = portablePrefs(layout.userData);
  if (!isWhole) collection.note(MODEL_SETTINGS, "unsupported");
  const desktop = portableDesktop(layout.userData, theme);
  mkdirPrivate(join(stage, "settings"));
  writeFilePrivate(join(stage, DESKTOP_SETTINGS), JSON.stringify(desktop));
  writeFilePrivate(join(stage, MODEL_SETTINGS), JSON.stringify(prefs));

  // The settings were written directly and not through the collection, so their paths are added by
  // hand; without that they would be absent from the manifest.
  const files = [...collection.copyInto(stage), DESKTOP_SETTINGS, MODEL_SETTINGS];
  const { directories, names, issues } = collection;
  return { layout, files, directories, names, issues, databases };
}

/** Reports any failed check of the user's own database as damage, except for another version or a full disk. */
export function asSourceFault(cause: unknown): BackupError {
  // The two codes named below pass through, since they tell the user something other than damage.
  // Any other, such as "backup_invalid", becomes "backup_source_invalid", with the first error
  // kept as its cause.
  const code = backupCodeOf(cause);
  const isTold = code === "backup_version" || code === "backup_space";
  return new BackupError(isTold ? code : "backup_source_invalid", { cause });
}

class Gathering {
  readonly collection: Collection;
  readonly databases: Gathered["databases"] = [];
  /** Each database is written once more, compacted. */
  databaseBytes = 0;
  readonly #stage: string;

  constructor(stage: string, ahead: Copied) {
    this.#stage = stage;
    this.collection = new Collection(ahead);
  }

  profile(profile: ProfileLayout): void {
    const { data, harness, workspace } = profile;
    // The profile is parsed before its id becomes part of paths in the stage, so one that does not
    // fit the schema stops here.
    const places = placesOf(BackupProfile.parse(profile).id);
    const blobs = join(data, "blobs");
    // The paths are rewritten in the raw copy; the user's own database keeps its rows as they are.
    const originals = this.#database(join(data, "kestrilon.db"), places.library, "memory", (db) =>
      readdress(db, blobs),
    );
    // Null means there is no database, while one without originals gives an empty list and no
    // issue. Files in the folder with no database to name them are noted as a missing library.
    if (!originals && existsSync(blobs) && readdirSync(blobs).length > 0) {
      this.collection.note(places.library, "missing");
    }
    for (const original of originals ?? []) this.#original(original, places.blobs);

    // These ids become folder names on both sides of the copy, so rows that fail the test are
    // passed over.
    const chats = this.#database(join(harness, "harness.db"), places.chats, "sessions", (db) => ({
      sessionIds: sessionIdsOf(db).filter((id) => IS_ID.test(id)),
      attachments: attachmentsOf(db).filter(({ sessionId, id }) => IS_ID.test(sessionId + id)),
    }));
    for (const attached of chats?.attachments ?? []) {
      const folder = `${attached.sessionId}/${attached.id}`;
      this.#attachment(
        attached,
        join(harness, "attachments", folder),
        `${places.attachments}/${folder}`,
      );
    }
    for (const id of chats?.sessionIds ?? []) {
      this.collection.tree(join(harness, "spill", id), `${places.spill}/${id}`);
    }
    this.collection.tree(workspace, places.workspace);
  }

  /** Copies a database with the log that a crash may have left, and reads the copy. Null when there is none. */
  #database<Found>(
    source: string,
    path: string,
    kind: DatabaseKind,
    read: (db: SqlDatabase) => Found,
  ) {
    const stats = look(source);
    // A link in place of the database is refused and not followed. A file that is absent or has no
    // bytes counts as no database.
    ensure(!stats?.isSymbolicLink(), "backup_invalid");
    if (!stats?.size) return null;
    this.collection.reserve(path);
    const copy = rawCopyOf(this.#stage, path);
    const bytes = stats.size + (look(`${source}-wal`)?.size ?? 0);
    this.databaseBytes += bytes;
    // Asks for room for this raw copy and for the compacted copies of all databases so far, this
    // one included. After one of 100 MiB, a second of 300 MiB asks for 300 + 400 = 700 MiB.
    requireSpace(this.#stage, bytes + this.databaseBytes);
    this.databases.push({ path, kind });
    mkdirPrivate(dirname(copy));
    try {
      // SQLite finds a log by the database's name plus the ending, so the log of "x.db.raw" must
      // be called "x.db.raw-wal". Without it, changes that were committed but not yet moved into
      // the main file would be lost.
      for (const ending of ["", "-wal", "-journal"].filter((each) => existsSync(source + each))) {
        // Clones the file where the file system can, and otherwise makes an ordinary copy.
        copyFileSync(source + ending, copy + ending, constants.COPYFILE_FICLONE);
      }
      return changing(copy, (db) => {
        // Comes before `read`, whose queries expect the tables of this kind.
        requireKind(db, kind);
        return read(db);
      });
    } catch (error) {
      throw asSourceFault(error);
    }
  }

  #original({ source, name }: Original, blobs: string): void {
    if (!source) {
      this.collection.note(`${blobs}/${name}`, "external");
      return;
    }
    this.collection.file(source, `${blobs}/${name}`, { isOriginal: true });
    const ending = ".transcript.json";
    this.collection.file(source + ending, `${blobs}/${name}${ending}`, { optional: true });
  }

  #attachment({ id, name, size }: Attached, folder: string, path: string): void {
    const { collection } = this;
    if (!look(folder)) {
      collection.note(path, "missing");
      return;
    }
    // The folder is taken before the checks below, so an attachment that fails one of them is
    // still in the backup, with an issue beside it.
    collection.tree(folder, path);
    if (name === null) {
      collection.note(path, "unsupported");
      return;
    }
    const filename = storedFilename(name, (each) => existsSync(join(folder, each)));
    const file = look(join(folder, filename));
    // If the row says 2048 bytes and the file has 1000, it is noted as "unsupported"; with no file
    // at all, as "missing". A row without a size is not compared.
    if (!file || (size !== undefined && file.size !== size)) {
      collection.note(`${path}/${filename}`, file ? "unsupported" : "missing");
    }
    const meta = readMeta(join(folder, "meta.json"));
    if (!meta) {
      collection.note(`${path}/meta.json`, "missing");
      return;
    }
    // The description beside the file must agree with the row in the database; its size counts
    // only if the row has one.
    const fits =
      meta["id"] === id &&
      meta["name"] === name &&
      (size === undefined || meta["size"] === size) &&
      typeof meta["mime"] === "string" &&
      ["image", "audio", "video", "file"].some((kind) => kind === meta["kind"]);
    if (!fits) collection.note(`${path}/meta.json`, "unsupported");
  }
}

function readMeta(path: string): Record<string, unknown> | null {
  try {
    // A file that cannot be read gives null, which the caller notes as missing.
    return parseObject(readFileSync(path, "utf8"));
  } catch {
    return null;
  }
}

/** Without a source, the original lies outside the library and stays there. */
type Original = { source: string | null; name: string };

/** Rewrites the originals' paths in the copy as relative to the folder of originals. */
function readdress(db: SqlDatabase, blobs: string): Original[] {
  // The folder may itself be reached through a link. Sources are compared by their real paths, so
  // the root has to be a real one too.
  const root = realPath(blobs);
  const setUri = db.prepare("UPDATE sources SET uri = ? WHERE source_id = ?");
  // One transaction, so either all paths in the copy are rewritten or none.
  return db.transaction(() =>
    originalsOf(db).map(({ sourceId, uri }) => {
      // A relative uri is taken from the folder of originals; an absolute one stays as it is.
      const given = resolve(blobs, uri);
      const source = realPath(isInside(blobs, given) ? join(root, relative(blobs, given)) : given);
      // Decided after links are resolved, so a link in the folder that leads elsewhere counts as
      // outside. Such a row keeps its uri, and only the last segment serves as a name.
      if (!isInside(root, source)) return { source: null, name: lastSegment(uri) };
      // With the root "/lib/blobs", the source "/lib/blobs/a/b.pdf" becomes "a/b.pdf". Separators
      // become "/" so that the stored path reads the same on every platform.
      const name = relative(root, source).replaceAll(sep, "/");
      if (name !== uri) setUri.run(name, sourceId);
      return { source, name };
    }),
  );
}
