/*
 * Turns a stored run into the item of the API and adds the counts of its windows. A run without
 * counted windows gets zeros, and one without an engine gets null.
 */
import type { RunItem } from "#api";
import type { Run } from "#publishing";
import type { SqliteStoreImpl } from "#store";

export function runItem(store: SqliteStoreImpl, run: Run): RunItem {
  const { runId, sourceId, status, kind, attempt, error, createdAt, finishedAt, params } = run;
  const { done = 0, failed = 0, total = 0 } = store.runs.countWindows([runId]).get(runId) ?? {};
  return {
    runId,
    sourceId,
    status,
    kind,
    attempt,
    windows: { done, failed, total },
    error,
    createdAt,
    finishedAt,
    engine: params.engine ?? null,
  };
}
