import { setImmediate } from "node:timers/promises";
import { engineWaitReason } from "#engine";
import {
  forgetRunEngine,
  markInterruptedOnBoot,
  markWaiting,
  recoverRun,
  requeueRun,
  type Run,
} from "#publishing";
import type { SourceRecord, SqliteStoreImpl } from "#store";
import type { RunStatus } from "#vocabulary";
import { enqueueRunNow } from "./enqueue-run.ts";
import { isHeld } from "./held-runs.ts";
import { startJob } from "./jobs.ts";
import type { IngestQueueEntry } from "./queue-entry.ts";
import { originalReaders, recoverEntry, type RecoveredEntry } from "./recover-entry.ts";

/** So many runs are recovered before others get their turn. */
const RUNS_AT_ONCE = 20;

/**
 * Goes on with what the last process left unfinished. A run of which nothing can be read any more
 * waits. Runs that this process has begun already stay as they are.
 */
export async function recoverInterruptedRuns(
  store: SqliteStoreImpl,
  userId: string,
  /** Else they are only marked as interrupted, and wait for the user. */
  resume = true,
): Promise<{ resumed: number; waiting: number }> {
  let isClosed = false;
  const forgetClosing = store.onClose(() => (isClosed = true));
  const readerOf = originalReaders();
  const entries: IngestQueueEntry[] = [];
  let waiting = 0;
  const unfinished = store.runs.listRunsByStatus(["queued", "running"]);
  for (let at = 0; at < unfinished.length; at += RUNS_AT_ONCE) {
    const left = unfinished.slice(at, at + RUNS_AT_ONCE).filter(({ runId }) => !isHeld(runId));
    store.transaction(() => {
      for (const { runId, sourceId } of markInterruptedOnBoot(store, left)) {
        if (!resume) continue;
        const source = store.sources.get(sourceId);
        const entry = source && recoverEntry(store, source, readerOf);
        if (entry) {
          requeueRun(store, runId);
          entries.push({ ...entry, runId });
        } else {
          markWaiting(store, runId);
          waiting++;
        }
      }
    });
    await setImmediate();
    // The next opening finds them all again.
    if (isClosed) return { resumed: 0, waiting };
  }
  forgetClosing();
  if (entries.length > 0) startJob(store, userId, entries, 0, 0);
  return { resumed: entries.length, waiting };
}

/** Why a record is not read again; "internal": that failed, and the others go on without it. */
export type RetryRefusal = {
  source: SourceRecord;
  code: "source_extracting" | "source_already_done" | "source_text_missing" | "internal";
  extractStatus: RunStatus;
};

export type RetryPlan = { entries: IngestQueueEntry[]; refused: RetryRefusal[] };

/**
 * Readies the unfinished ones of these records for a job, which must be started at once. A record whose
 * model can't read it gets the default model.
 */
export async function planRetries(
  store: SqliteStoreImpl,
  sources: readonly SourceRecord[],
): Promise<RetryPlan> {
  const waitReason = await engineWaitReason();
  const runs = store.runs.latestRuns(sources.map(({ sourceId }) => sourceId));
  return plan(store, sources, waitReason, await runsWithUnfitModel([...runs.values()]));
}

/** The ids of the runs whose model sees no pictures though it must, or can no longer be used. */
export async function runsWithUnfitModel(runs: readonly Run[]): Promise<Set<string>> {
  const unfit = runs.filter(({ failKind }) => failKind === "vision_unsupported");
  const withModel = runs.filter(({ params }) => params.engine);
  for (const ofModel of Map.groupBy(withModel, ({ params }) =>
    JSON.stringify(params.engine),
  ).values()) {
    if (await engineWaitReason(ofModel[0]!.params.engine)) unfit.push(...ofModel);
  }
  return new Set(unfit.map(({ runId }) => runId));
}

/** Readies all records that wait for a model and that no job has in its line; each keeps its model. */
export async function planResume(store: SqliteStoreImpl): Promise<RetryPlan> {
  const waitReason = await engineWaitReason();
  return plan(store, waitingRecords(store), waitReason);
}

/** In the order in which their runs were created. A run that a later one has followed no longer counts. */
function waitingRecords(store: SqliteStoreImpl): SourceRecord[] {
  const waiting = store.runs.listRunsByStatus(["waiting"]).filter(({ runId }) => !isHeld(runId));
  const sourceIds = waiting.map(({ sourceId }) => sourceId);
  const latest = store.runs.latestRuns(sourceIds);
  const sources = store.sources.getMany(sourceIds);
  return waiting
    .filter(({ sourceId, runId }) => latest.get(sourceId)?.runId === runId)
    .flatMap(({ sourceId }) => sources.get(sourceId) ?? []);
}

async function plan(
  store: SqliteStoreImpl,
  sources: readonly SourceRecord[],
  waitReason: "no_model" | null,
  unfitRunIds: ReadonlySet<string> = new Set(),
): Promise<RetryPlan> {
  const readerOf = originalReaders();
  const entries: IngestQueueEntry[] = [];
  const refused: RetryRefusal[] = [];
  for (const [index, given] of sources.entries()) {
    if (index % RUNS_AT_ONCE === RUNS_AT_ONCE - 1) await setImmediate();
    const source = store.sources.get(given.sourceId) ?? given;
    const extractStatus = extractStatusOf(store, source);
    const refuse = (code: RetryRefusal["code"]) => refused.push({ source, code, extractStatus });
    if (extractStatus === "running" || extractStatus === "queued") {
      refuse("source_extracting");
    } else if (extractStatus === "done") {
      refuse("source_already_done");
    } else {
      try {
        const entry = recoverEntry(store, source, readerOf);
        if (!entry) {
          refuse("source_text_missing");
          continue;
        }
        const runId = runFor(store, entry, waitReason);
        if (unfitRunIds.has(runId)) forgetRunEngine(store, runId);
        entries.push({ ...entry, runId });
      } catch (error) {
        console.error(`[ingest] 重新整理 ${source.sourceId} 失败:`, error);
        refuse("internal");
      }
    }
  }
  return { entries, refused };
}

/** The state of a record's latest run; one without runs may have been read by an earlier release. */
function extractStatusOf(store: SqliteStoreImpl, { sourceId, pipelineStats }: SourceRecord) {
  const latest = store.runs.latestRun(sourceId);
  return latest?.status ?? (pipelineStats.extractedAt ? "done" : "interrupted");
}

/** The record's unfinished run, set going again, else a new one. */
function runFor(
  store: SqliteStoreImpl,
  { sourceId, session }: RecoveredEntry,
  waitReason: "no_model" | null,
): string {
  const latest = store.runs.latestRun(sourceId);
  if (!latest) {
    const cursor = session?.cursor;
    const kind = session ? "increment" : "full";
    return enqueueRunNow(store, { sourceId, kind, cursor }, waitReason).runId;
  }
  if (latest.status !== "waiting") recoverRun(store, latest.runId);
  return latest.runId;
}
