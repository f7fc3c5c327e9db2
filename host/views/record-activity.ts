/*
 * Counts the records of one listing by how far they are read, and lists those that are not done.
 */
import { ACTIVITY_RECORDS, type ExtractStatus, type SourceActivity } from "#api";
import type { SqliteStoreImpl } from "#store";
import { sourceListItems } from "./record-items.ts";
import { extractStatusOf } from "./record-status.ts";

/**
 * A queued record counts as running and a cancelled one as failed.
 */
const COUNTED_AS: Record<ExtractStatus, keyof SourceActivity["counts"]> = {
  queued: "running",
  running: "running",
  waiting: "waiting",
  failed: "failed",
  cancelled: "failed",
  interrupted: "interrupted",
  done: "done",
};

/** What is being read, and what was not read to its end. */
export function recordActivity(store: SqliteStoreImpl, limit: number): SourceActivity {
  const sources = store.sources.list({ limit: ACTIVITY_RECORDS });
  const runs = store.runs.latestRuns(sources.map(({ sourceId }) => sourceId));
  const counts = { running: 0, waiting: 0, failed: 0, interrupted: 0, done: 0 };
  // The filter also does the counting, so it has to run over all sources before the cut: with 30
  // records not done and a limit of 10, the counts still cover all 30.
  const pending = sources.filter((source) => {
    const status = extractStatusOf(source, runs.get(source.sourceId) ?? null);
    counts[COUNTED_AS[status]] += 1;
    return status !== "done";
  });
  const listed = pending.slice(0, limit);
  return {
    counts,
    pending: sourceListItems(store, listed, { withoutAssets: true }),
    revision: store.changes.currentRevision(),
  };
}
