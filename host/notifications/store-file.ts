import { createHash } from "node:crypto";
import { appendFileSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import {
  chmodPrivate,
  DamagedFileError,
  libraryFiles,
  mkdirPrivate,
  namingDamage,
  removeSyncWhenFree,
} from "#disk";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS notifications (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    event_key TEXT NOT NULL UNIQUE,
    channel TEXT NOT NULL DEFAULT 'system',
    kind TEXT NOT NULL,
    profile_id TEXT,
    data TEXT NOT NULL,
    target TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    read_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS notifications_page ON notifications (channel, seq DESC);
  CREATE INDEX IF NOT EXISTS notifications_unread ON notifications (channel, profile_id, read_at);
  CREATE TABLE IF NOT EXISTS notification_state (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS notification_seen (event_hash TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS announcement_reads (id TEXT PRIMARY KEY, read_at INTEGER NOT NULL);`;

/** Before version 1, read notifications stayed in the table, and only they told which events were seen. */
const UPGRADE = `
  BEGIN IMMEDIATE;
  INSERT OR IGNORE INTO notification_seen SELECT event_hash(event_key) FROM notifications;
  DELETE FROM notifications WHERE channel = 'system' AND read_at IS NOT NULL;
  PRAGMA user_version = 1;
  COMMIT;
  PRAGMA wal_checkpoint(TRUNCATE);`;

const eventHash = (key: unknown) => createHash("sha256").update(String(key)).digest("hex");

/**
 * Opens the file of the notifications, or makes it; a damaged one is begun anew, or the bell would stay
 * silent for good. Its SQL knows the function `event_hash`.
 */
export function openStoreFile(path: string): DatabaseSync {
  try {
    return namingDamage(path, () => open(path));
  } catch (error) {
    if (!(error instanceof DamagedFileError)) throw error;
    for (const file of libraryFiles(path)) removeSyncWhenFree(file);
    return open(path);
  }
}

function open(path: string): DatabaseSync {
  if (path !== ":memory:") {
    mkdirPrivate(dirname(path));
    appendFileSync(path, "", { mode: 0o600 });
    chmodPrivate(path);
  }
  const db = new DatabaseSync(path, { timeout: 3000 });
  try {
    db.function("event_hash", { deterministic: true }, eventHash);
    db.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA secure_delete = ON");
    db.exec(SCHEMA);
    if (db.prepare("PRAGMA user_version").get()?.["user_version"] === 0) db.exec(UPGRADE);
    return db;
  } catch (error) {
    db.close(); // This rolls an unfinished upgrade back.
    throw error;
  }
}
