import { openDb, createSqliteStore, type SqlDatabase, type SqliteStoreImpl } from "#store";

/** An empty library for a test: in memory, or in a file where the test needs one. */
export function openTestStore(path = ":memory:"): SqliteStoreImpl {
  return createSqliteStore("local", path, openDb(path));
}

/** The same as a bare connection, for tests that look into single tables. */
export function openTestDatabase(path = ":memory:"): SqlDatabase {
  return openDb(path);
}
