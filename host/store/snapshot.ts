import { openDatabase } from "./sql/driver.ts";
import { createSqliteStore, type SqliteStoreImpl } from "./store.ts";

/**
 * The library as it is now, on a connection of its own, for a reader that takes its time: what is written
 * meanwhile doesn't show. Close it in the end; it also closes with the library and before a wipe.
 */
export function openSnapshot(store: SqliteStoreImpl): SqliteStoreImpl {
  const db = openDatabase(store.path, { readOnly: true });
  db.exec("BEGIN");
  const snapshot = createSqliteStore(store.userId, store.path, db);
  snapshot.onClose(store.onClose(() => snapshot.close()));
  snapshot.onClose(store.readers.add(() => snapshot.close()));
  return snapshot;
}
