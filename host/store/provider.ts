import { existsSync } from "node:fs";
import { join } from "node:path";
import { config } from "#configuration";
import {
  libraryFiles,
  mkdirPrivate,
  namingDamage,
  removeSyncWhenFree,
  renameSyncWhenFree,
} from "#disk";
import type { SqlDatabase } from "./sql/driver.ts";
import { nowIso } from "./ids.ts";
import { checkpoint, openDb, SchemaIncompatibleError, storedVersion } from "./open.ts";
import { createSqliteStore, type SqliteStoreImpl } from "./store.ts";
import { clearUnusedSpace, roundToClear } from "./removal/unused-space.ts";

export type ProbeResult =
  | { status: "ok" }
  | { status: "incompatible"; found: string | null; expected: number; dbPath: string };

/** `backup` is where the old library now lies, null when there was none. */
export type RebuildResult = { backup: string | null; dbPath: string };

/** Where the library of a user lies; creates the folder that holds one file per user. */
export function dbPathFor(userId: string): string {
  if (config.KESTRILON_DB_PATH) return config.KESTRILON_DB_PATH;
  const folder = process.env["KESTRILON_DB_DIR"] || config.KESTRILON_DB_DIR;
  mkdirPrivate(folder);
  const name = userId.replaceAll(/[^A-Za-z0-9_-]+/g, "_").slice(0, 128) || "default";
  return join(folder, `${name}.db`);
}

/** The open libraries of this process: one store per file, kept until it is released. */
export class SqliteStoreProvider {
  readonly #open = new Map<string, { store: SqliteStoreImpl; db: SqlDatabase }>();

  /** Opens the user's library, or creates it; throws SchemaIncompatibleError for another version's. */
  open(userId: string): SqliteStoreImpl {
    const path = dbPathFor(userId);
    const opened = this.#open.get(path);
    if (opened) return opened.store;
    const db = namingDamage(path, () => openDb(path));
    try {
      const store = createSqliteStore(userId, path, db);
      this.#open.set(path, { store, db });
      store.erasure.begin();
      return store;
    } catch (error) {
      db.close();
      throw error;
    }
  }

  /** The libraries that are open now. */
  opened(): SqliteStoreImpl[] {
    return [...this.#open.values()].map(({ store }) => store);
  }

  /** Opens the library as `open` does, but reports another version's instead of throwing. */
  probe(userId: string): ProbeResult {
    try {
      this.open(userId);
      return { status: "ok" };
    } catch (error) {
      if (!(error instanceof SchemaIncompatibleError)) throw error;
      const { found, expected, dbPath } = error;
      return { status: "incompatible", found, expected, dbPath };
    }
  }

  /** Moves the library out of the way; the next `open` begins a new one. Originals of records stay. */
  rebuild(userId: string): RebuildResult {
    const dbPath = dbPathFor(userId);
    this.#release(dbPath);
    if (!existsSync(dbPath)) return { backup: null, dbPath };
    const time = nowIso().replaceAll(/[:.]/g, "-");
    const backup = `${dbPath}.v${readableVersion(dbPath) ?? "unknown"}.${time}.bak`;
    const targets = libraryFiles(backup);
    libraryFiles(dbPath).forEach((file, i) => {
      if (existsSync(file)) renameSyncWhenFree(file, targets[i]!);
    });
    return { backup, dbPath };
  }

  /** Deletes the library without a copy. */
  discard(userId: string): void {
    const path = dbPathFor(userId);
    this.#release(path);
    for (const file of libraryFiles(path)) removeSyncWhenFree(file);
  }

  release(userId: string): void {
    this.#release(dbPathFor(userId));
  }

  /** Erases deleted words in small steps; closing the libraries would do it in one go. */
  async prepareClosing(): Promise<void> {
    for (const { readers, erasure } of this.opened()) {
      // Closing a library clears its unused space, which needs the file to itself.
      await readers.end();
      await erasure.finish(ERASING_MS);
    }
  }

  closeAll(): void {
    for (const path of this.#open.keys()) this.#release(path);
  }

  #release(path: string): void {
    const opened = this.#open.get(path);
    if (!opened) return;
    this.#open.delete(path);
    const { store, db } = opened;
    let isToClear = false;
    try {
      db.log.end();
      store.erasure.hurry(ERASING_MS);
      isToClear = roundToClear(db) !== null;
      checkpoint(db);
    } finally {
      store.close();
    }
    if (isToClear) clearInTime(path);
  }
}

/**
 * Time limits for erasing and clearing, since the program must end within two seconds after the
 * user has left it.
 */
const ERASING_MS = 500;
const CLEARING_MS = 300;

function clearInTime(path: string): void {
  const end = performance.now() + CLEARING_MS;
  try {
    clearUnusedSpace(path, () => performance.now() > end);
  } catch (error) {
    console.warn("[store] copies of deleted rows stay in the library file for now:", error);
  }
}

let provider: SqliteStoreProvider | undefined;

/** The one provider of the process. */
export function getStoreProvider(): SqliteStoreProvider {
  return (provider ??= new SqliteStoreProvider());
}

/** The version that a file states, also when it is too damaged to state any. */
function readableVersion(path: string): string | null {
  try {
    return storedVersion(path) ?? null;
  } catch {
    return null;
  }
}
