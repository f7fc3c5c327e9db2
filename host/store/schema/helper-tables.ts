import { DICTIONARY } from "../dictionary/dictionary-entries.ts";
import { writePendingKeys } from "../dictionary/pending-keys.ts";
import { EntityNames, type NamedNode } from "../memories/names.ts";
import { referencesOf } from "../provenance/contribution-references.ts";
import type { Assertion } from "../provenance/contributions.ts";
import { FullTextIndex } from "../search/fulltext.ts";
import { tokenizeForIndex } from "../search/tokenizer.ts";
import { parseJson } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { createFullTextTables, fullTextTables, type FullTextKind } from "./schema-search.ts";

/** Tables that only serve to find rows of others, each with the function that fills it from those. */
export const HELPER_TABLES: Record<string, (db: SqlDatabase) => void> = {
  fulltext_rows: indexTexts,
  node_names: indexNames,
  contribution_references: indexReferences,
  dictionary_keys: (db) => {
    for (const entry of DICTIONARY.select(db, "WHERE status = 'pending'"))
      writePendingKeys(db, entry);
  },
  event_sources: (db) =>
    db.exec(`INSERT OR IGNORE INTO event_sources (source_id, event_id)
      SELECT ref.value ->> 'sourceId', event_id FROM memory_events, json_each(source_refs) AS ref`),
};

const INDEXED_TEXTS: Record<FullTextKind, string> = {
  chunk: `SELECT chunk_id AS id, content AS text, source_id AS source
    FROM source_chunks AS chunk LEFT JOIN sources USING (source_id)
    WHERE chunk.content_version = ifnull(sources.content_version, chunk.content_version)`,
  node: "SELECT node_id AS id, search_text AS text FROM graph_nodes",
  event: "SELECT event_id AS id, title || ' ' || body AS text FROM memory_events",
};

/** The three indexes share one numbering of their rows, so they begin anew with it. */
function indexTexts(db: SqlDatabase): void {
  for (const { table } of Object.values(fullTextTables)) db.exec(`DROP TABLE ${table}`);
  createFullTextTables(db);
  for (const [kind, query] of Object.entries(INDEXED_TEXTS)) {
    const index = new FullTextIndex(db, kind as FullTextKind);
    const items = db.prepare<{ id: string; text: string; source?: string | null }>(query);
    for (const { id, text, source } of items.iterate())
      index.put(id, tokenizeForIndex(text), source);
  }
}

function indexNames(db: SqlDatabase): void {
  const names = new EntityNames(db);
  const nodes = db.prepare<Omit<NamedNode, "aliases"> & { aliases: string }>(
    "SELECT node_id AS nodeId, asset_class AS assetClass, kind, name, aliases FROM graph_nodes",
  );
  for (const node of nodes.iterate())
    names.write({ ...node, aliases: parseJson(node.aliases, []) });
}

function indexReferences(db: SqlDatabase): void {
  const add = db.prepare(
    "INSERT INTO contribution_references (referred_id, contrib_id) VALUES (?, ?)",
  );
  const contributions = db.prepare<{ id: string; said: string }>(
    "SELECT contrib_id AS id, assertion_json AS said FROM memory_contributions",
  );
  for (const { id, said } of contributions.iterate()) {
    const assertion = parseJson<Assertion>(said, { evidenceIds: [] });
    for (const referredId of referencesOf(assertion)) add.run(referredId, id);
  }
}
