/*
 * Takes one run from its status check to published memories and turns expected failures into a
 * "failed" outcome. runExtract waits for a slot, checks the run, then hands over to extract, which
 * chooses the model, prepares text and context, settles the window plan, reads the windows,
 * publishes and finishes. One Attempt is shared by these steps, and it is checked again after long
 * waits, before the next write. The order matters: the text needs the engine, the plan needs the
 * text, and the listener hears of the run last.
 */
import { config } from "#configuration";
import { resolveEngine, runWithKeySlot, type AgentEngine } from "#engine";
import { messages } from "#language";
import { anchorKeyOf } from "#memory";
import { recordRunEngine, requireRun, type RunParams } from "#publishing";
import { pipelineMessages, writeExtractView, zeroTally } from "#records";
import type { SqliteStoreImpl } from "#store";
import { oneLine, shorten } from "#text";
import { Attempt, ExtractionFailure } from "./attempt.ts";
import { runContext } from "./context/run-context.ts";
import { finishRun, publish, settleMemories } from "./finish/finish-run.ts";
import { withEngineRecovery } from "./model/engine-recovery.ts";
import { prepareText, type RecordText } from "./record-text.ts";
import type { ExtractOutcome, ExtractRequest } from "./request.ts";
import { planWindows, reuseWindowLayout, type ExtractWindow } from "./windows/plan.ts";
import { readWindows } from "./windows/read-windows.ts";
import { storePlan } from "./windows/stored-plan.ts";

/** Called when a record's memories have been published; the run's outcome does not wait for it. */
type RunCompletedListener = (store: SqliteStoreImpl, engine: AgentEngine) => void | Promise<void>;

/**
 * Does nothing until a listener is set, so announce can call it without a check.
 */
let runCompleted: RunCompletedListener = () => {};

/**
 * There is one listener for the whole module; a second call replaces the first.
 */
export function setRunCompletedListener(listener: RunCompletedListener): void {
  runCompleted = listener;
}

/**
 * Turns a record into memories. It may stop at any point and be called again for the same run: what is
 * stored by then is used again. Whoever is cancelled or overtaken meanwhile writes nothing more.
 */
export function runExtract(
  store: SqliteStoreImpl,
  request: ExtractRequest,
): Promise<ExtractOutcome> {
  const { userId, runId, signal } = request;
  // Settled before the wait for a slot, so the attempt stands for the generation at the time of
  // the call. The 0 is reached when neither the request nor a stored run gives one; a run that is
  // still absent once the slot is free fails below.
  const generation = request.ingestGeneration ?? store.runs.getRun(runId)?.ingestGeneration ?? 0;
  const attempt = new Attempt(store, runId, generation, signal);
  // The key holds the user id, so the limit is counted for each user and not over all runs.
  return runWithKeySlot(`extract:${userId}`, config.KESTRILON_EXTRACT_CONCURRENCY, async () => {
    // Read again inside the slot: the run may have ended or gone while this call was waiting.
    const run = store.runs.getRun(runId);
    if (!run) return failed(`run 不存在:${runId}`);
    if (run.status !== "running") {
      return { ...failed(`run 处于 ${run.status},不能抽取`), stale: true };
    }
    try {
      // The await is needed: without it a rejection would pass by the catch below.
      return await extract(attempt, request);
    } catch (error) {
      // Asked before the kind of error: whatever an attempt throws after it has lost its run is
      // reported as stale, not as a failure of the run.
      if (!attempt.current()) return { ...failed(attempt.endedBy()), stale: true };
      // Unexpected errors reject the promise, so callers must handle both a failed outcome and a
      // rejection.
      if (!(error instanceof ExtractionFailure)) throw error;
      const { message, failKind } = error;
      return { ...failed(message), ...(failKind && { failKind }) };
    }
  });
}

function failed(error: string): ExtractOutcome & { status: "failed" } {
  return { status: "failed", error, tally: zeroTally() };
}

async function extract(attempt: Attempt, request: ExtractRequest): Promise<ExtractOutcome> {
  const { store, runId } = attempt;
  const model = await chooseModel(attempt);
  const engine = recoveringEngine(attempt, request, model);
  const text = await prepareText(attempt, request, engine);
  const context = await runContext(store, attempt.require(), request, text);
  // settlePlan has no await in it, so this one check covers all its writes.
  attempt.require();
  const plan = settlePlan(attempt, engine, text);

  const progress = await readWindows(attempt, engine, context, plan, request.onWindow);
  publish(attempt, progress.summaries.length);
  attempt.require();
  await settleMemories(attempt, engine);
  attempt.require();
  const isIncrement = request.session !== undefined;
  const outcome = await finishRun(attempt, engine, context, text, progress, isIncrement);
  // Gets the plain model, not the wrapped engine, which is bound to this attempt's signal and
  // trace.
  announce(store, runId, model);
  return outcome;
}

/** The model that the run was given, or found the last time. */
async function chooseModel(attempt: Attempt): Promise<AgentEngine> {
  const { params } = attempt.require();
  const { engine, resolved } = await resolveEngine(params.engine ?? null);
  // Resolving may take a while, so the attempt is checked again before the engine is recorded.
  attempt.require();
  recordRunEngine(attempt.store, attempt.runId, resolved);
  return engine;
}

/** The engine for all calls of this attempt; they wait while the connection is lost. */
function recoveringEngine(
  { store, runId, signal }: Attempt,
  { sourceId, onConnection }: ExtractRequest,
  model: AgentEngine,
): AgentEngine {
  const source = store.sources.get(sourceId);
  // Only null or undefined falls through to the next title; a user title that is an empty string
  // is kept and gives an empty label.
  const title = source?.userTitle ?? source?.generatedTitle ?? source?.originalFilename ?? "";
  const label = shorten(oneLine(title), 120);
  const trace = { purpose: "ingest", ref: `source:${sourceId}`, label, runId } as const;
  return withEngineRecovery(model, { signal, onConnection, trace });
}

/** How the text is cut into windows: as it was the last time, as long as the text is the same. */
function settlePlan(
  attempt: Attempt,
  engine: AgentEngine,
  { text, chunks, view }: RecordText,
): ExtractWindow[] {
  const { store, runId } = attempt;
  // A view is always planned anew; a stored layout is tried only for plain text, and null from it
  // leads to a new plan.
  const stored = view ? null : reuseWindowLayout(store.runs.listWindows(runId), chunks);
  const plan = stored ?? planWindows(view ?? null, text, chunks);
  // Refused before anything else is written, so params and coverage never describe a plan that
  // wasn't stored.
  if (!storePlan(store, runId, plan)) {
    throw new ExtractionFailure(messages(pipelineMessages).layoutChanged);
  }
  // Read anew because chooseModel has written to the run since the attempt began; older params
  // would undo that.
  const { params, sourceId } = requireRun(store, runId);
  const extractView = view ? { kind: view.kind, rows: view.rows } : null;
  const noted: RunParams = { ...params, model: engine.config.model, extractView };
  const records = store.chunks.getMany(chunks.map(({ chunkId }) => chunkId));
  // One key per chunk, in the order of the chunks. A chunk without a stored record still gets one,
  // made from its version and ordinal alone.
  const anchors = chunks.map(({ chunkId, contentVersion, ordinal }) =>
    anchorKeyOf(records.get(chunkId)?.anchor ?? {}, contentVersion, ordinal),
  );
  store.runs.updateRun(runId, { params: noted, coverage: { anchors } });
  writeExtractView(store, sourceId, extractView);
  return plan;
}

function announce(store: SqliteStoreImpl, runId: string, engine: AgentEngine): void {
  // Promise.try also catches what a listener throws synchronously. Nothing awaits the result, so a
  // failing listener leaves a warning and the outcome stands.
  Promise.try(runCompleted, store, engine).catch((error: unknown) => {
    console.warn(`[extract] run=${runId} 后台图谱整理未完成:`, error);
  });
}
