import { randomUUID } from "node:crypto";
import type { SqlDatabase } from "../sql/driver.ts";
import { createFullTextTables, fullTextTables } from "../schema/schema-search.ts";
import { HAS_PREFIX } from "../settings.ts";

/** Every other table holds memories. */
const KEPT_TABLES = "('meta', 'settings')";

/** Settings that hold what was learned from memories; all others survive a wipe. */
const MEMORY_SETTINGS = [
  "graph-link:",
  "graph-growth:",
  "source-attribution:",
  "attitude-current:",
  "cognition-signal:",
  "memory-presentation:",
  "memory-usage:",
];

/** Empties the memory; the library keeps its id, its revision and the other settings. */
export function wipeTables(db: SqlDatabase): void {
  db.exec("PRAGMA foreign_keys = OFF");
  try {
    db.transaction(() => {
      // Deleting full-text rows one by one takes minutes where a new table takes none.
      for (const { table } of Object.values(fullTextTables)) db.exec(`DROP TABLE ${table}`);
      createFullTextTables(db);
      for (const table of memoryTables(db)) db.exec(`DELETE FROM ${table}`);
      const forget = db.prepare(`DELETE FROM settings WHERE ${HAS_PREFIX}`);
      for (const prefix of MEMORY_SETTINGS) forget.run({ prefix });
      // Grants that outside tools got before the wipe no longer match.
      db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)").run(
        "external_mcp_generation",
        randomUUID(),
      );
    });
  } finally {
    db.exec("PRAGMA foreign_keys = ON");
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

/** Rewrites the file so that nothing deleted can be recovered from it; throws when any step fails. */
export function compact(db: SqlDatabase): void {
  for (const [kind, { table }] of Object.entries(fullTextTables)) {
    const left = `SELECT row_id FROM fulltext_rows WHERE kind = '${kind}' AND item_id IS NULL`;
    db.exec(`DELETE FROM ${table} WHERE rowid IN (${left})`);
    db.exec(`INSERT INTO ${table} (${table}) VALUES ('optimize')`);
    db.exec(`DELETE FROM fulltext_rows WHERE row_id IN (${left})`);
  }
  db.exec("VACUUM");
  const log = db.prepare<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)").get();
  if (log?.busy !== 0) {
    throw new Error(
      "The log still holds deleted content: another connection is reading the library",
    );
  }
}
