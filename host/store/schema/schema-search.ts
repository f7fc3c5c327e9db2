import type { SqlDatabase } from "../sql/driver.ts";

/**
 * The texts of each kind that search finds. SQLite gets them already cut into tokens, because its
 * own tokenizer takes a run of Chinese characters for one word.
 */
export const fullTextTables = {
  chunk: { table: "source_chunks_fts", id: "chunk_id" },
  node: { table: "graph_nodes_fts", id: "node_id" },
  event: { table: "memory_events_fts", id: "event_id" },
} as const;

export type FullTextKind = keyof typeof fullTextTables;

// fulltext_rows remembers where an item's full-text row stands: FTS5 can only scan for an unindexed
// id. A chunk's source stands there too, so that the records with a word are found without reading
// their chunks. A row without an item is no longer found and waits to be deleted (see erasure.ts), so
// no other may get its number. node_names holds what a node is found by when its name is known (see
// names.ts); an entity's rows repeat its kind and name, by which such nodes are chosen and ordered.
export const searchTables = `
CREATE TABLE IF NOT EXISTS fulltext_rows (
  row_id INTEGER PRIMARY KEY AUTOINCREMENT,
  kind TEXT NOT NULL CHECK (kind IN ('chunk', 'node', 'event')),
  item_id TEXT,
  source_id TEXT,
  UNIQUE (kind, item_id)
) STRICT;

CREATE TABLE IF NOT EXISTS node_names (
  node_id TEXT NOT NULL REFERENCES graph_nodes (node_id) ON DELETE CASCADE,
  name_key TEXT NOT NULL,
  entity_kind TEXT,
  name TEXT,
  may_be_alias INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (node_id, name_key)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS node_names_key_idx ON node_names (name_key, entity_kind, name);
CREATE INDEX IF NOT EXISTS node_names_alias_idx ON node_names (name_key, entity_kind) WHERE may_be_alias;
`;

/** Creates the missing full-text tables. */
export function createFullTextTables(db: SqlDatabase): void {
  for (const { table, id } of Object.values(fullTextTables)) {
    db.exec(`
      CREATE VIRTUAL TABLE IF NOT EXISTS ${table} USING fts5(
        ${id} UNINDEXED, tokens, tokenize = 'unicode61 remove_diacritics 2'
      );
    `);
    const isConfigured = db.prepare(`SELECT 1 FROM ${table}_config WHERE k = 'automerge'`).get();
    if (!isConfigured) indexInSmallPortions(db, table);
  }
}

/**
 * Without `secure-delete`, a deletion doesn't rewrite the index but leaves that to its merging (see
 * erasure.ts). Without `automerge` and with a high `crisismerge`, the writer decides when that is done
 * (see fulltext.ts).
 */
function indexInSmallPortions(db: SqlDatabase, table: string): void {
  const configure = db.prepare(`INSERT INTO ${table} (${table}, rank) VALUES (?, ?)`);
  configure.run("secure-delete", 0n);
  configure.run("automerge", 0n);
  configure.run("crisismerge", 64n);
}
