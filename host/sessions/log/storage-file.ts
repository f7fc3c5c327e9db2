import { chmodSqlitePrivate } from "#disk";
import { READABLE_SESSION_FORMAT_VERSIONS } from "#harness";
import { openDatabase, storedVersion, type SqlDatabase } from "#store";
import { CONVERSATION_INDEX } from "./event-search.ts";

const CURRENT_FORMAT = 1;

const TABLES = `
  CREATE TABLE IF NOT EXISTS meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS sessions (
    session_id TEXT PRIMARY KEY,
    header TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS events (
    session_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    ts INTEGER NOT NULL,
    parent_seq INTEGER,
    body TEXT NOT NULL,
    PRIMARY KEY (session_id, seq)
  );
`;

/** The file was written by another version of the program; it is left as it lies. */
export class SessionFormatUnsupportedError extends Error {
  override readonly name = "SessionFormatUnsupportedError";
  readonly found: string;
  readonly expected = CURRENT_FORMAT;

  constructor(found: string) {
    super(
      `harness.db 落盘格式 ${found} 不受支持(当前 ${CURRENT_FORMAT});请使用兼容版本或恢复受支持的备份，原数据已保留`,
    );
    this.found = found;
  }
}

/** Opens or creates the file of the session logs; a file of an unknown format is refused untouched. */
export function openSessionFile(path: string): SqlDatabase {
  const format = storedFormat(path);
  if (format !== undefined && !isReadable(format)) {
    throw new SessionFormatUnsupportedError(format ?? "unknown");
  }
  const database = openDatabase(path);
  try {
    chmodSqlitePrivate(path);
    database.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
    // A deleted chat's words are overwritten instead of staying in the file's free pages.
    database.exec("PRAGMA secure_delete = ON");
    createSessionTables(database);
    if (format === undefined) markCurrentFormat(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

export function createSessionTables(database: SqlDatabase): void {
  database.exec(TABLES);
  database.exec(CONVERSATION_INDEX);
}

/** Null when the file states no format, undefined when there is no file yet. */
export const storedFormat = (path: string) => storedVersion(path, "format_version");

export const isReadable = (format: string | null | undefined): boolean =>
  READABLE_SESSION_FORMAT_VERSIONS.includes(String(format));

export function markCurrentFormat(database: SqlDatabase): void {
  database
    .prepare("INSERT OR REPLACE INTO meta (key, value) VALUES ('format_version', ?)")
    .run(String(CURRENT_FORMAT));
}
