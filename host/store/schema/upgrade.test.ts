/*
 * Tests the migration of a library on databases in memory. One helper builds an older library out
 * of today's schema by editing the stored definitions, and the first two tests migrate it: one
 * follows rows, retired values and new columns through the rebuild, the other makes the upgrade
 * fail and expects no change. The last test starts from a current library, takes helper tables
 * away and expects migration to fill them again with the same content.
 */
import { expect, test } from "vitest";
import { openDatabase, type SqlDatabase } from "../sql/driver.ts";
import { migrate } from "../open.ts";
import { remember } from "#test/samples/memory";
import { sampleNode } from "#test/samples/records";
import { HELPER_TABLES } from "./helper-tables.ts";
import { createSchema } from "./schema.ts";
import { fullTextTables } from "./schema-search.ts";
import { createSqliteStore } from "../store.ts";

/** A library of an earlier release: some closed lists are shorter, the dictionary lacks two columns. */
function olderLibrary(): SqlDatabase {
  const db = openDatabase(":memory:");
  createSchema(db);
  // Each pair holds a piece of today's definition and what stands in its place in the older one;
  // an empty second text removes the piece.
  const older: Record<string, [now: string, then: string][]> = {
    graph_nodes: [
      ["attribution_basis = 'behavior_inferred' OR ", ""],
      ["kind = 'concept' OR kind = 'method'", "kind IN ('opinion', 'concept', 'method')"],
      ["kind = 'person'", "kind IN ('product', 'person')"],
    ],
    memory_evidence: [[" OR kind = 'inference'", ""]],
    merge_candidates: [[" OR reason = 'similar_name'", ""]],
    user_dictionary: [
      ["  aliases TEXT NOT NULL DEFAULT '[]',\n", ""],
      ["  candidates TEXT NOT NULL DEFAULT '[]',\n", ""],
    ],
  };
  for (const [table, changes] of Object.entries(older)) {
    const { sql } = db
      .prepare<{ sql: string }>("SELECT sql FROM sqlite_schema WHERE name = ?")
      .get(table)!;
    // A piece that is no longer in the schema would be replaced by nothing without an error, and
    // the tests would then upgrade a table that is already current. The expectation stops that.
    const definition = changes.reduce((text, [now, then]) => {
      expect(text).toContain(now);
      return text.replace(now, then);
    }, sql);
    // The tables are still empty here, so dropping them loses no rows, but their indexes go with
    // them.
    db.exec(`DROP TABLE ${table}; ${definition}`);
  }
  return db;
}

test("a library of an earlier release keeps its rows and takes today's values", () => {
  const db = olderLibrary();
  const addNode = db.prepare(
    `INSERT INTO graph_nodes (node_id, asset_class, kind, name, created_at, updated_at)
     VALUES (?, ?, ?, 'n', '', '')`,
  );
  // Today's checks refuse both pairs, so the rows can be copied only if their values are converted
  // on the way.
  addNode.run("a", "knowledge", "opinion");
  addNode.run("b", "entity", "product");
  db.exec(`
    INSERT INTO user_dictionary (entry_id, term, entry_type, created_at, updated_at) VALUES ('d', 'w', 'term', '', '');
    INSERT INTO merge_candidates VALUES ('m', 'a', 'b', 'product', 'same_name', 'pending', '', NULL);
    INSERT INTO memory_contributions (contrib_id, memory_kind, memory_id, origin, assertion_json, status, created_at, updated_at)
    VALUES ('c1', 'node', 'a', 'extract', '{"assetClass":"knowledge","kind":"opinion"}', 'active', '', ''),
      ('c2', 'node', 'b', 'extract', '{"kind":"product","attributes":{"dedupeKey":"entity|product|product|"}}', 'active', '', '')`);
  migrate(db);
  const store = createSqliteStore("local", ":memory:", db);

  // An opinion moves to another asset class and keeps its kind, while a product keeps its class
  // and becomes a concept.
  expect(store.graph.getNode("a")).toMatchObject({ assetClass: "cognition", kind: "opinion" });
  expect(store.graph.getNode("b")).toMatchObject({ assetClass: "entity", kind: "concept" });
  expect(store.contributions.get("c1")?.assertion.assetClass).toBe("cognition");
  // The kind stands twice in this JSON, as a field and as the second part of the key. The third
  // part is the same word but must stay.
  expect(store.contributions.get("c2")?.assertion).toMatchObject({
    kind: "concept",
    attributes: { dedupeKey: "entity|concept|product|" },
  });
  expect(db.prepare("SELECT kind FROM merge_candidates").values()).toEqual([["concept"]]);
  // The rebuild copies only the columns that the old table had, so the new one gets its default.
  expect(db.prepare("SELECT aliases FROM user_dictionary").values()).toEqual([["[]"]]);
  // The older checks lacked this value and the one in the next statement; both writes succeed only
  // under the rebuilt definitions.
  store.graph.writeNode(sampleNode({ attributionBasis: "behavior_inferred" }), "");
  db.exec("UPDATE merge_candidates SET reason = 'similar_name'");

  const schema = () => db.prepare("SELECT type, name, sql FROM sqlite_schema ORDER BY name").all();
  const upgraded = schema();
  // This index was lost with its table in the helper and has to be created again after the
  // rebuild.
  expect(upgraded.map(({ name }) => name)).toContain("memory_evidence_chunk_idx");
  // A second run must find nothing outdated, although renamed tables have their names stored in
  // quotes.
  migrate(db);
  expect(schema()).toEqual(upgraded);
});

test("an upgrade that would leave a row without its parent changes nothing", () => {
  const db = olderLibrary();
  // With enforcement off the orphan can be inserted. The check before the commit covers the whole
  // database, so it finds this row too, and its error rolls back the tables already rebuilt.
  db.exec(`PRAGMA foreign_keys = OFF; INSERT INTO node_tags VALUES ('gone', 'gone', 'ai', '')`);
  const before = db.prepare("SELECT sql FROM sqlite_schema").all();
  expect(() => migrate(db)).toThrow("foreign-key violations");
  expect(db.prepare("SELECT sql FROM sqlite_schema").all()).toEqual(before);
});

test("helper tables that a library lacks, or has in an earlier form, are filled from its rows", () => {
  const db = openDatabase(":memory:");
  migrate(db);
  const store = createSqliteStore("local", ":memory:", db);
  const person = { name: "陈默", assetClass: "entity", kind: "person" } as const;
  const participants = [remember(store, { ...person, aliases: ["老陈"] }).memoryId];
  remember(store, { title: "喝茶", body: "龙井", participants }, { memoryKind: "event" });
  store.dictionary.upsert({
    term: "默默",
    entryType: "alias",
    status: "pending",
    scopeDomain: "",
    targetNodeId: null,
    exampleSpan: "",
    confirmedFrom: "source",
    createdAt: "",
    updatedAt: "",
  });
  const tables = ["node_names", "dictionary_keys", "contribution_references", "event_sources"];
  // Row numbers of the full-text tables are left out, since filling them anew may give an item
  // another number.
  const state = () => [
    ...tables.map((table) => db.prepare(`SELECT * FROM ${table}`).all()),
    ...Object.values(fullTextTables).map(({ table }) =>
      db
        .prepare(
          `SELECT item_id, source_id, tokens FROM fulltext_rows JOIN ${table} ON ${table}.rowid = row_id ORDER BY 1`,
        )
        .all(),
    ),
  ];
  const before = state();
  // An empty table would equal its refilled self even if nothing had been filled.
  expect(before).not.toContainEqual([]);

  for (const table of Object.keys(HELPER_TABLES)) db.exec(`DROP TABLE ${table}`);
  migrate(db);
  expect(state()).toEqual(before);

  // Both columns are known today, so the table counts as outdated; an unknown column would leave
  // it as it is. Being a helper table, it is dropped and filled from the nodes, not copied.
  db.exec(`DROP TABLE node_names;
    CREATE TABLE node_names (node_id TEXT NOT NULL, name_key TEXT NOT NULL) STRICT`);
  migrate(db);
  expect(state()).toEqual(before);
});
