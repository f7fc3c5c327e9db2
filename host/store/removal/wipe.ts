import { randomUUID } from "node:crypto";
import { SqliteMetaStore } from "../meta.ts";
import { SqliteChangeStore } from "../provenance/changes.ts";
import { quoted } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { createFullTextTables, fullTextTables } from "../schema/schema-search.ts";
import { settingsThat } from "../setting-keys.ts";
import { HAS_PREFIX } from "../settings.ts";
import { dropLastMarks } from "./erasure.ts";

/** Every other table holds memories. */
const KEPT_TABLES = "('meta', 'settings')";

/** The meta key of a value that every wipe renews. What was granted or staged under an earlier value is void. */
export const GENERATION_KEY = "external_mcp_generation";

/** The meta key that stands from a wipe until the file holds nothing of what was wiped. */
const UNFINISHED_KEY = "unfinished_wipe";

/**
 * Empties the memory; the library keeps its id and the other settings. The revision rises by one without
 * an entry in the change log, so that every reader of the log sees a gap. The old words stay in the file until
 * `compact`: overwriting every page of a large library first would hold the host five times as long.
 */
export function wipeTables(db: SqlDatabase): void {
  db.exec("PRAGMA foreign_keys = OFF; PRAGMA secure_delete = FAST");
  try {
    db.transaction(() => {
      // Deleting full-text rows one by one takes minutes where a new table takes none.
      for (const { table } of Object.values(fullTextTables)) db.exec(`DROP TABLE ${table}`);
      createFullTextTables(db);
      for (const table of memoryTables(db)) db.exec(`DELETE FROM ${quoted(table)}`);
      const forget = db.prepare(`DELETE FROM settings WHERE ${HAS_PREFIX}`);
      for (const prefix of settingsThat((kind) => kind.isLearned === true)) forget.run({ prefix });
      const meta = new SqliteMetaStore(db);
      meta.set(GENERATION_KEY, randomUUID());
      meta.set(UNFINISHED_KEY, "1");
      meta.set("memory_revision", String(new SqliteChangeStore(db).currentRevision() + 1));
    });
  } finally {
    db.exec("PRAGMA foreign_keys = ON; PRAGMA secure_delete = ON");
  }
}

function memoryTables(db: SqlDatabase): string[] {
  return db
    .prepare<{ name: string }>(
      `SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT IN ${KEPT_TABLES}
       AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND name NOT LIKE '%\\_fts%' ESCAPE '\\'`,
    )
    .all()
    .map(({ name }) => name);
}

/** Takes all deleted words out of the full-text indexes, at once however long it takes. */
function eraseAndOptimize(db: SqlDatabase): void {
  for (const [kind, { table }] of Object.entries(fullTextTables)) {
    const left = `SELECT row_id FROM fulltext_rows WHERE kind = '${kind}' AND item_id IS NULL`;
    db.exec(`DELETE FROM ${table} WHERE rowid IN (${left})`);
    db.exec(`INSERT INTO ${table} (${table}) VALUES ('optimize')`);
    dropLastMarks(db, table);
    db.exec(`DELETE FROM fulltext_rows WHERE row_id IN (${left})`);
  }
}

/** Rewrites the file so that nothing deleted can be recovered from it; throws when any step fails. */
export function compact(db: SqlDatabase): void {
  db.log.stopThread();
  eraseAndOptimize(db);
  db.exec("VACUUM");
  const log = db.prepare<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)").get();
  if (log?.busy !== 0) {
    throw new Error(
      "The log still holds deleted content: another connection is reading the library",
    );
  }
  db.prepare("DELETE FROM meta WHERE key = ?").run(UNFINISHED_KEY);
}

/** Compacts a library whose wipe was cut off before it could; when somebody reads it, the next opening does. */
export function finishWipe(db: SqlDatabase): void {
  if (new SqliteMetaStore(db).get(UNFINISHED_KEY) === null) return;
  try {
    compact(db);
  } catch (error) {
    console.warn("[store] erased memories stay in the library file for now:", error);
  }
}
