import { withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl, WindowRecord } from "#store";
import { keepForgotten } from "../runs/forgotten.ts";
import type { Run } from "../runs/run.ts";
import { stagedWindowOf } from "../staging/staged-window.ts";
import { publishAssets } from "./assets.ts";
import { proposeWords } from "./dictionary.ts";
import { publishEdges } from "./edges.ts";
import { publishEvents } from "./events.ts";
import { linkStatements } from "./links.ts";
import { RunPublication } from "./run-publication.ts";
import { WindowPublication, type WindowPublishOutcome } from "./window-publication.ts";

/**
 * Turns the staged windows of a running run into memories: all of them in one transaction, with one
 * revision and one notice, or none. Null when the run is not running any more.
 */
export function publishRun(
  store: SqliteStoreImpl,
  runId: string,
): MemoryTxResult<WindowPublishOutcome[] | null> {
  return withMemoryTx(store, `publish:${runId}`, (changes) => {
    const run: Run | null = store.runs.getRun(runId);
    if (!run) throw new Error(`publishRun: run 不存在 ${runId}`);
    if (run.status !== "running") return null;
    const windows = store.runs.listWindows(runId).filter(({ status }) => status !== "published");
    if (windows.length === 0) return [];

    const publication = new RunPublication(store, run, changes);
    const outcomes = windows.map((window) => publishWindow(publication, window));
    publication.writeRows();
    keepForgotten(store, run);
    return outcomes.filter((outcome) => outcome !== null);
  });
}

/** Null for an answer to an earlier attempt of the run: extraction stages that window again. */
function publishWindow(run: RunPublication, window: WindowRecord): WindowPublishOutcome | null {
  const { runId, sourceId, ingestGeneration } = run.run;
  const staged = stagedWindowOf(window);
  if (!staged) throw new Error(`publishWindow: 窗口未 staged ${runId}#${window.idx}`);
  if (staged.generation !== ingestGeneration) return null;

  const publication = new WindowPublication(run, window, staged);
  const placed = publishAssets(publication);
  publishEdges(publication);
  publishEvents(publication);
  linkStatements(publication, placed);
  proposeWords(publication);

  const { at, outcome } = publication;
  run.store.runs.upsertWindow({ ...window, status: "published", publishedAt: at, error: null });
  run.changes.add({ sourceIds: [sourceId] });
  run.store.graph.appendAuditEvent({
    sourceId,
    eventType: "window_published",
    payload: { runId, idx: window.idx, ...outcome },
    createdAt: at,
  });
  return outcome;
}
