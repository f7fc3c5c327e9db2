import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { chmodSqlitePrivate } from "#disk";
import { defineMessages, messages } from "#language";
import { finishWipe } from "./removal/wipe.ts";
import { openDatabase, type SqlDatabase } from "./sql/driver.ts";
import { upgradeSchema } from "./schema/upgrade.ts";

export const SCHEMA_VERSION = 3;

export const schemaMessages = defineMessages(
  {
    incompatible: (found: string | null, expected: number) =>
      `记忆库 schema 版本 ${found ?? "未知"} 与当前程序(${expected})不兼容:已停止读写、库文件原样保留;在设置里「重建记忆库」后再用`,
    newer: "记忆库来自较新版本的 Kestrilon,已原样保留;请先更新 Kestrilon 再打开",
  },
  {
    incompatible: (found, expected) =>
      `Memory library schema version ${found ?? "unknown"} is incompatible with this app (${expected}): reads and writes stopped, the library file is left as is. Rebuild the memory library in Settings to continue`,
    newer:
      "Your memory library is from a newer version of Kestrilon and was left as it is. Update Kestrilon to open it.",
  },
);

/** The library file was made by another version of the program; it is left exactly as it is. */
export class SchemaIncompatibleError extends Error {
  override readonly name = "SchemaIncompatibleError";
  /** Nobody is told to begin anew where a newer program opens everything. */
  readonly code: "schema_incompatible" | "library_newer";
  readonly dbPath: string;
  readonly found: string | null;
  readonly expected = SCHEMA_VERSION;

  constructor(dbPath: string, found: string | null) {
    const isNewer = Number(found) > SCHEMA_VERSION;
    const { newer, incompatible } = messages(schemaMessages);
    super(isNewer ? newer : incompatible(found, SCHEMA_VERSION));
    this.code = isNewer ? "library_newer" : "schema_incompatible";
    this.dbPath = dbPath;
    this.found = found;
  }
}

/** How long another program's lock on the file is waited for. */
const BUSY_TIMEOUT = "busy_timeout = 5000";

const OPEN_PRAGMAS = [
  "journal_mode = WAL",
  "synchronous = NORMAL",
  "mmap_size = 268435456",
  "cache_size = -32000",
  "foreign_keys = ON",
  BUSY_TIMEOUT,
  "trusted_schema = OFF",
  "secure_delete = ON",
];

/** Opens a library file, creating it when it is missing; refuses one of another schema version. */
export function openDb(path: string): SqlDatabase {
  const found = storedVersion(path);
  if (found !== undefined && found !== String(SCHEMA_VERSION)) {
    throw new SchemaIncompatibleError(path, found);
  }
  const db = openDatabase(path);
  try {
    chmodSqlitePrivate(path);
    for (const pragma of OPEN_PRAGMAS) db.exec(`PRAGMA ${pragma}`);
    migrate(db);
    finishWipe(db);
    db.log.foldInThread();
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/**
 * Folds the write-ahead log into the library file (a checkpoint) before it closes, so that the file alone
 * holds everything. While somebody else reads, that is left to who closes last: the program must not wait
 * when it ends.
 */
export function checkpoint(db: SqlDatabase): void {
  db.exec("PRAGMA busy_timeout = 0");
  try {
    db.exec("PRAGMA optimize");
    forgetSmallCounts(db);
  } catch {
    // Another program is writing, or the disk is full. The planner's statistics only make reading faster.
  }
  db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
}

/**
 * Deletes the query planner's statistics of small tables. They are renewed only when the library closes,
 * and until then SQLite would scan such a table instead of using its indexes, even after thousands of
 * records have come in. Without statistics it assumes a large table.
 */
function forgetSmallCounts(db: SqlDatabase): void {
  const counts = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_stat1'").get();
  if (!counts) return;
  // All of a table's statistics or none: if one index lacked them, every closing would
  // analyze the table again.
  db.exec(`DELETE FROM sqlite_stat1 WHERE tbl IN (
    SELECT tbl FROM sqlite_stat1 GROUP BY tbl HAVING max(CAST(stat AS INTEGER)) < 10000)`);
}

/**
 * SQLITE_READONLY_ROLLBACK: a killed program has left an unfinished transaction, which only a
 * writer can roll back.
 */
const READONLY_ROLLBACK = 776;

/**
 * The version that a database file states in its `meta` table: null when it states none, undefined
 * when the file holds nothing yet. Reads without writing where it can: closing an ordinary connection
 * would change the file.
 */
export function storedVersion(path: string, key = "schema_version"): string | null | undefined {
  if (path === ":memory:" || !statSync(path, { throwIfNoEntry: false })?.size) return undefined;
  try {
    return readVersion(path, key, true);
  } catch (error) {
    if ((error as { errcode?: number }).errcode !== READONLY_ROLLBACK) throw error;
    return readVersion(path, key, false);
  }
}

function readVersion(path: string, key: string, readOnly: boolean): string | null | undefined {
  const db = openDatabase(path, { readOnly });
  try {
    db.exec(`PRAGMA ${BUSY_TIMEOUT}`);
    const tables = db
      .prepare<{ name: string }>(
        "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
      )
      .all();
    if (tables.length === 0) return undefined;
    if (!tables.some(({ name }) => name === "meta")) return null;
    const version = db.prepare("SELECT value FROM meta WHERE key = ?").get(key);
    return version ? String(version["value"]) : null;
  } finally {
    db.close();
  }
}

/** Brings a library up to the current schema; one that is current stays untouched. */
export function migrate(db: SqlDatabase): void {
  upgradeSchema(db);
  const addFact = db.prepare("INSERT OR IGNORE INTO meta (key, value) VALUES (?, ?)");
  addFact.run("schema_version", String(SCHEMA_VERSION));
  addFact.run("library_id", randomUUID());
  addFact.run("memory_revision", "0");
}
