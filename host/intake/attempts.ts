import { setTimeout } from "node:timers/promises";
import { runWithKeySlot } from "#engine";
import { cancelRun } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { isOneOf } from "#vocabulary";
import { holdRun } from "./held-runs.ts";

const inProgress = new Map<string, AbortController>();

/** The reason with which an attempt is aborted when its library closes: nothing can be written any more. */
export const LIBRARY_CLOSED = new Error("library closed");

/** Does the work on a run as soon as no other attempt of this process is at it. */
export async function attemptRun<T>(
  store: SqliteStoreImpl,
  runId: string,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const letGo = holdRun(runId);
  try {
    return await runWithKeySlot(`run:${runId}`, 1, async () => {
      const abort = new AbortController();
      const forgetClosing = store.onClose(() => abort.abort(LIBRARY_CLOSED));
      inProgress.set(runId, abort);
      try {
        return await work(abort.signal);
      } finally {
        inProgress.delete(runId);
        forgetClosing();
      }
    });
  } finally {
    letGo();
  }
}

/** Stops the model calls and the transcription of a run; false when it has none. Its state is up to the caller. */
export function abortRun(runId: string): boolean {
  const attempt = inProgress.get(runId);
  attempt?.abort();
  return attempt !== undefined;
}

/** The states of a run that may still call a model. */
const LIVE = ["queued", "running", "waiting"] as const;

/** The runs of these records that may still call a model. */
export function liveRunIds(store: SqliteStoreImpl, sourceIds: readonly string[]): string[] {
  return sourceIds
    .flatMap((sourceId) => store.runs.listRunsBySource(sourceId))
    .filter(({ status }) => isOneOf(LIVE, status))
    .map(({ runId }) => runId);
}

/** Cancels and aborts every live run of the library, and returns their ids. */
export function cancelLiveRuns(store: SqliteStoreImpl): string[] {
  return store.runs.listRunsByStatus(LIVE).map(({ runId }) => {
    try {
      cancelRun(store, runId);
    } catch (error) {
      console.warn(`[wipe] 取消 run ${runId} 失败:${messageOf(error)}`);
    }
    abortRun(runId);
    return runId;
  });
}

/**
 * Cancels every run that isn't over, also those that begin during the wait, before all memories are
 * erased. `settled` is false when some work didn't stop in time; what it still brings is dropped, as
 * its run is cancelled.
 */
export async function cancelAllRunsForWipe(
  store: SqliteStoreImpl,
  waitMs = 10_000,
): Promise<{ cancelled: number; settled: boolean }> {
  const cancelled = new Set<string>();
  const deadline = performance.now() + waitMs;
  while (true) {
    for (const runId of cancelLiveRuns(store)) cancelled.add(runId);
    const settled = cancelled.isDisjointFrom(inProgress);
    if (settled || performance.now() >= deadline) return { cancelled: cancelled.size, settled };
    await setTimeout(50);
  }
}
