import { requireRun, type RunParams } from "#publishing";
import { writeExtractView } from "#records";
import type { SqliteStoreImpl, WindowRecord } from "#store";
import { windowsKey, type ExtractWindow } from "./plan.ts";

function pendingRecord(runId: string, { idx, chunks }: ExtractWindow): WindowRecord {
  return {
    runId,
    idx,
    chunkIds: chunks.map(({ chunkId }) => chunkId),
    status: "pending",
    staged: null,
    error: null,
    publishedAt: null,
  };
}

/**
 * Makes the run's stored windows those of the plan. What they hold stays when the plan is the one they
 * were made for. False when it is another one and part of the old one is published already.
 */
export function storePlan(
  store: SqliteStoreImpl,
  runId: string,
  windows: readonly ExtractWindow[],
): boolean {
  return store.transaction(() => {
    const params: RunParams = store.runs.getRun(runId)?.params ?? {};
    const records = store.runs.listWindows(runId);
    const key = windowsKey(windows);
    if (records.length !== windows.length || (params.windowsKey ?? key) !== key) {
      if (records.some(({ status }) => status === "published")) return false;
      for (const window of windows) store.runs.upsertWindow(pendingRecord(runId, window));
      store.runs.deleteWindowsFrom(runId, windows.length);
    }
    store.runs.updateRun(runId, { params: { ...params, windowsKey: key } });
    return true;
  });
}

/**
 * Puts two halves in place of a window, here and in the store, and returns the new plan. A restart
 * finds it, so that a window that did not fit is not tried whole again.
 */
export function splitPersistedWindow(
  store: SqliteStoreImpl,
  runId: string,
  windows: readonly ExtractWindow[],
  position: number,
  halves: readonly [ExtractWindow, ExtractWindow],
): ExtractWindow[] {
  const plan = windows.toSpliced(position, 1, ...halves).map((window, idx) => ({ ...window, idx }));
  store.transaction(() => {
    const later = store.runs.listWindows(runId).filter(({ idx }) => idx > position);
    for (const record of later) store.runs.upsertWindow({ ...record, idx: record.idx + 1 });
    for (const half of plan.slice(position, position + 2)) {
      store.runs.upsertWindow(pendingRecord(runId, half));
    }
    const params: RunParams = store.runs.getRun(runId)?.params ?? {};
    store.runs.updateRun(runId, { params: { ...params, windowsKey: windowsKey(plan) } });
  });
  return plan;
}

/** Notes with run and record that a table is read by fewer rows; a restart begins with those. */
export function persistNarrowedView(store: SqliteStoreImpl, runId: string, rows: number): void {
  const { params, sourceId } = requireRun(store, runId);
  const extractView = { kind: "table_head", rows } as const;
  store.transaction(() => {
    store.runs.updateRun(runId, { params: { ...params, extractView } });
    writeExtractView(store, sourceId, extractView);
  });
}
