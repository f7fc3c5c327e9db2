import type { SqlDatabase, SqlStatement } from "./sql/driver.ts";

/** Facts about the library as a whole: `schema_version`, `library_id`, `memory_revision` and the like. */
export class SqliteMetaStore {
  readonly #get: SqlStatement<{ value: string }>;
  readonly #set: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#get = db.prepare("SELECT value FROM meta WHERE key = ?");
    this.#set = db.prepare(
      "INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
    );
  }

  get(key: string): string | null {
    return this.#get.get(key)?.value ?? null;
  }

  set(key: string, value: string): void {
    this.#set.run(key, value);
  }
}
