import type { SqlDatabase } from "../sql/driver.ts";
import { libraryTables } from "./schema-library.ts";
import { memoryTables } from "./schema-memories.ts";
import { provenanceTables } from "./schema-provenance.ts";
import { recordTables } from "./schema-records.ts";
import { createFullTextTables, searchTables } from "./schema-search.ts";

// Conventions of all tables: times are ISO-8601 UTC texts, so that text order is time order; lists and
// objects are JSON; booleans are 0 or 1; every enumeration repeats its closed list as a check.

/** Creates what is missing and changes nothing that exists. */
export function createSchema(db: SqlDatabase): void {
  db.transaction(() => {
    db.exec(libraryTables + recordTables + memoryTables + provenanceTables + searchTables);
    createFullTextTables(db);
  });
}
