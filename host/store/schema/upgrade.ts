import { quoted } from "../sql/columns.ts";
import { openDatabase, type SqlDatabase } from "../sql/driver.ts";
import { HELPER_TABLES } from "./helper-tables.ts";
import { convertNode, renameRetiredKinds } from "./retired-kinds.ts";
import { createSchema } from "./schema.ts";

/**
 * Rebuilds the tables of an earlier release under today's definitions, with all their rows, and
 * creates what is missing. Helper tables are filled anew from the others. A table with columns that this program
 * doesn't know stays as it is.
 */
export function upgradeSchema(db: SqlDatabase): void {
  // Vectors were once cached as JSON text; they are computed again when they are needed.
  if (columnsOf(db, "semantic_embeddings").includes("vector_json")) {
    db.exec("DROP TABLE semantic_embeddings");
  }
  const stored = definitions(db);
  const outdated = outdatedTables(db, stored);
  const unfilled = Object.entries(HELPER_TABLES).filter(
    ([table]) => !stored.has(table) || outdated.has(table),
  );
  if (stored.size === 0 || (outdated.size === 0 && unfilled.length === 0)) {
    createSchema(db);
    return;
  }
  const { foreign_keys: enforced } = db.prepare("PRAGMA foreign_keys").get()!;
  db.exec("PRAGMA foreign_keys = OFF");
  try {
    db.transaction(() => {
      dropTriggers(db); // They name the tables that are about to go.
      for (const [table, definition] of outdated) {
        if (table in HELPER_TABLES) db.exec(`DROP TABLE ${table}`);
        else rebuild(db, table, definition);
      }
      createSchema(db);
      if (outdated.has("graph_nodes")) renameRetiredKinds(db);
      for (const [, fill] of unfilled) fill(db);
      if (db.prepare("PRAGMA foreign_key_check").get()) {
        throw new Error("The upgrade found foreign-key violations and was rolled back");
      }
    });
  } finally {
    db.exec(`PRAGMA foreign_keys = ${Number(enforced)}`);
  }
}

/** Today's definition of each table whose stored one is another. */
function outdatedTables(db: SqlDatabase, stored: Map<string, string>): Map<string, string> {
  if (stored.size === 0) return new Map();
  const model = openDatabase(":memory:");
  createSchema(model);
  const current = definitions(model);
  const outdated = [...current].filter(([table, definition]) => {
    const existing = stored.get(table);
    if (existing === undefined || existing === definition) return false;
    const known = new Set(columnsOf(model, table));
    return columnsOf(db, table).every((column) => known.has(column));
  });
  model.close();
  return new Map(outdated);
}

function definitions(db: SqlDatabase): Map<string, string> {
  const tables = db.prepare<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%) STRICT%'",
  );
  return new Map(tables.all().map(({ name, sql }) => [name, withoutName(sql)]));
}

/** A definition from its columns on: SQLite puts the name of a renamed table in quotes. */
function withoutName(sql: string): string {
  return sql.slice(sql.indexOf("(")).replaceAll(/\s+/g, " ");
}

function columnsOf(db: SqlDatabase, table: string): string[] {
  const columns = db.prepare<{ name: string }>("SELECT name FROM pragma_table_info(?)");
  return columns.all(table).map(({ name }) => name);
}

/** All of a library's own triggers belong to the retrieval index, which makes them anew. */
export function dropTriggers(db: SqlDatabase): void {
  const triggers = db.prepare<{ name: string }>(
    "SELECT name FROM sqlite_schema WHERE type = 'trigger'",
  );
  for (const { name } of triggers.all()) db.exec(`DROP TRIGGER ${quoted(name)}`);
}

function rebuild(db: SqlDatabase, table: string, definition: string): void {
  const columns = columnsOf(db, table);
  const values = table === "graph_nodes" ? columns.map(convertNode) : columns;
  db.exec(`
    CREATE TABLE ${table}_new ${definition};
    INSERT INTO ${table}_new (${columns.join(", ")}) SELECT ${values.join(", ")} FROM ${table};
    DROP TABLE ${table};
    ALTER TABLE ${table}_new RENAME TO ${table};`);
}
