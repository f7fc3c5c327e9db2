import type { Run } from "#publishing";
import type { SqliteStoreImpl } from "#store";

/** The pause between two attempts at storing a failure, in milliseconds. */
const RETRY_MS = 1000;

/** The errors of the runs whose failure could not be written yet, by run id. */
const unstored = new WeakMap<SqliteStoreImpl, Map<string, string>>();

/** Tries `write` again and again, as on a full disk. Until it succeeds, readers see the run as failed. */
export function storeFailureLater(
  store: SqliteStoreImpl,
  runId: string,
  error: string,
  write: () => void,
): void {
  const errors = unstored.getOrInsertComputed(store, () => new Map());
  errors.set(runId, error);
  const timer = setInterval(() => {
    try {
      if (!store.isClosed) write();
      errors.delete(runId);
      clearInterval(timer);
    } catch {
      // The log has the reason already.
    }
  }, RETRY_MS).unref();
}

/** A stored run as it really stands. */
export function withUnstoredFailure(store: SqliteStoreImpl, run: Run): Run {
  const error = unstored.get(store)?.get(run.runId);
  return error === undefined ? run : { ...run, status: "failed", error };
}
