/*
 * Lists the runs of a record, resumes a stopped run and cancels one. Resuming goes through its
 * checks first, then changes the run, and last starts a job that carries the run's id. Cancelling
 * changes the stored run before it aborts the work. Unknown runs and records end in a 404 through
 * `runOf` and `recordOf`.
 */
import { Hono } from "hono";
import { memoryRoutes } from "#api";
import { abortRun, recoverEntry, runsWithUnfitModel, startJob } from "#intake";
import { messages } from "#language";
import { cancelRun, forgetRunEngine, isRecoverable, recoverRun, type Run } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { runItem } from "#views";
import type { RequestState } from "../authentication.ts";
import { conflict, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";
import { recordOf } from "./records.ts";

/** The runs that read a record are listed, stopped and resumed. */
export const runsApp = new Hono<RequestState>();

mount(runsApp, memoryRoutes.runs, ({ store, params }) => {
  const { sourceId } = recordOf(store, params.sourceId);
  return { items: store.runs.listRunsBySource(sourceId).map((run) => runItem(store, run)) };
});

mount(runsApp, memoryRoutes.recoverRun, async ({ store, userId, params }) => {
  // The only wait in this handler. The run is read again after it, since its status may have
  // changed meanwhile; from there on, no other request can come between the checks and the start
  // of the job.
  const unfit = await runsWithUnfitModel([runOf(store, params.runId)]);
  const text = messages(routeMessages);
  const { runId, sourceId, status } = runOf(store, params.runId);
  if (!isRecoverable(status)) {
    throw conflict(text.runNotRecoverable(status), { status }, "run_not_recoverable");
  }
  const source = recordOf(store, sourceId);
  // Another run of the same record blocks this one too, so that two don't read it at once.
  const active = store.runs
    .listRunsBySource(sourceId)
    .find((run) => run.status === "queued" || run.status === "running");
  if (active) {
    throw conflict(text.sourceExtracting, { extractStatus: active.status }, "source_extracting");
  }
  // Looked up before the run is touched, so a refusal for missing text leaves the run and its
  // engine as they were.
  const entry = recoverEntry(store, source);
  if (!entry) throw conflict(text.sourceTextMissing, { sourceId }, "source_text_missing");

  // With the model that failed it, the run could only fail again.
  if (unfit.has(runId)) forgetRunEngine(store, runId);
  const { result: run } = recoverRun(store, runId);
  const { jobId } = startJob(store, userId, [{ ...entry, runId }], 0, 0);
  return { run: runItem(store, run), jobId };
});

mount(runsApp, memoryRoutes.cancelRun, ({ store, params }) => {
  const { runId, status } = runOf(store, params.runId);
  // Only a finished run is refused here; any other status goes on to `cancelRun`.
  if (status === "done") {
    throw conflict(messages(routeMessages).runAlreadyDone, { status }, "run_already_done");
  }
  // In this order, a late answer of the model finds the run cancelled and is dropped.
  const { result: run } = cancelRun(store, runId);
  abortRun(runId);
  return { run: runItem(store, run) };
});

function runOf(store: SqliteStoreImpl, runId: string): Run {
  const run = store.runs.getRun(runId);
  if (!run) throw notFound(messages(routeMessages).runNotFound(runId));
  return run;
}
