import { config } from "#configuration";
import type { AgentEngine } from "#engine";
import { messages } from "#language";
import { mergeAssetResults, type AssetResult } from "#model-results";
import { stagedWindowOf, stageWindow, type StagedWindow } from "#publishing";
import { pipelineMessages } from "#records";
import type { WindowRecord } from "#store";
import { ExtractionFailure, type Attempt } from "../attempt.ts";
import { groundDictionary } from "../context/known.ts";
import type { RunContext } from "../context/run-context.ts";
import { windowContextBlock } from "../context/window-block.ts";
import { firstPassCheckpoint, firstPassOf } from "../model/checkpoint.ts";
import { callModel, gleanWindow, type CallOutcome, type WindowCall } from "../model/window-call.ts";
import { narrowView, splitWindow, type ExtractWindow } from "./plan.ts";
import { dropPriorTailLeaks, windowTail } from "./prior-tail.ts";
import { Progress } from "./progress.ts";
import { persistNarrowedView, splitPersistedWindow } from "./stored-plan.ts";

/** Reads the windows of a plan one after the other; those that are staged already cost nothing. */
export async function readWindows(
  attempt: Attempt,
  engine: AgentEngine,
  context: RunContext,
  plan: readonly ExtractWindow[],
  onWindow?: (done: number, total: number) => void,
): Promise<Progress> {
  const { store, runId } = attempt;
  const progress = new Progress();
  let windows = plan;
  for (let idx = 0; idx < windows.length;) {
    attempt.require();
    const record = store.runs.getWindow(runId, idx);
    if (!record) throw new ExtractionFailure(`窗口记录丢失 ${idx}`);
    let staged = keptResult(attempt, record);
    if (!staged && record.status !== "published") {
      const outcome = await readWindow(attempt, engine, context, windows, record, progress);
      if ("overflow" in outcome) {
        windows = halve(attempt, windows, idx, outcome);
        continue;
      }
      staged = outcome;
      store.runs.upsertWindow({ ...record, status: "staged", staged, error: null });
    }
    progress.add(idx, staged);
    idx++;
    if (record.status === "published") continue;
    console.info(`[extract] staged run=${runId} window=${idx}/${windows.length}`);
    if (windows.length > 1) onWindow?.(idx, windows.length);
  }
  return progress;
}

/** The result that a window has already, unless it belongs to an earlier attempt. */
function keptResult({ generation }: Attempt, record: WindowRecord): StagedWindow | null {
  const staged = stagedWindowOf(record);
  return record.status === "published" || staged?.generation === generation ? staged : null;
}

type Overflow = { error: string; overflow: NonNullable<(CallOutcome & { ok: false })["overflow"]> };

/** Asks for one window's result and checks it against the text. */
async function readWindow(
  attempt: Attempt,
  engine: AgentEngine,
  context: RunContext,
  windows: readonly ExtractWindow[],
  record: WindowRecord,
  progress: Progress,
): Promise<StagedWindow | Overflow> {
  const { store, runId, signal } = attempt;
  const { idx } = record;
  const window = windows[idx]!;
  const previousTail = idx > 0 ? windowTail(windows[idx - 1]!) : "";
  const blocks = [...context.blocks];
  if (windows.length > 1) {
    const place = { index: idx, total: windows.length, previousTail };
    blocks.push(windowContextBlock({ ...place, ...progress.brief() }));
  }
  const call: WindowCall = { runId, engine, system: context.system, window, blocks, signal };
  store.runs.upsertWindow({ ...record, status: "running", error: null });

  const first = await firstPass(attempt, call, record);
  if ("overflow" in first) return first;
  let result = await withGleanings(attempt, call, first);
  if (idx > 0) {
    const cleaned = dropPriorTailLeaks(result, window.text, previousTail);
    result = cleaned.result;
    if (cleaned.dropped.length > 0) {
      const { length } = cleaned.dropped;
      console.info(
        `[extract] run=${runId} window=${idx + 1} 丢掉抽自上一段结尾原文的 ${length} 条:${cleaned.dropped.join(", ")}`,
      );
    }
  }
  return stageWindow(result, window.chunks, attempt.generation, context);
}

/** The first call's result, which is kept at once: a restart goes on from there. */
async function firstPass(
  attempt: Attempt,
  call: WindowCall,
  record: WindowRecord,
): Promise<AssetResult | Overflow> {
  const kept = firstPassOf(record);
  if (kept) return kept;
  const outcome = await callModel(call);
  attempt.require();
  if (!outcome.ok) {
    const { error, overflow } = outcome;
    if (overflow) return { error, overflow };
    throw failWindow(attempt, record, error);
  }
  const result = groundDictionary(outcome.result, call.window.text);
  const staged = firstPassCheckpoint(result);
  attempt.store.runs.upsertWindow({ ...record, status: "running", staged, error: null });
  return result;
}

async function withGleanings(
  attempt: Attempt,
  call: WindowCall,
  first: AssetResult,
): Promise<AssetResult> {
  if (config.KESTRILON_EXTRACT_GLEANING === "0") return first;
  const gleaned = await gleanWindow(call, first);
  attempt.require();
  return gleaned ? mergeAssetResults(first, groundDictionary(gleaned, call.window.text)) : first;
}

/**
 * The plan with two halves in place of a window that did not fit, or with half the rows of a table's view.
 * A single chunk or row fails the run.
 */
function halve(
  attempt: Attempt,
  windows: readonly ExtractWindow[],
  idx: number,
  { error, overflow }: Overflow,
): ExtractWindow[] {
  const { store, runId } = attempt;
  const window = windows[idx]!;
  const view = narrowView(window);
  if (view) {
    persistNarrowedView(store, runId, view.rows);
    console.info(`[extract] run=${runId} ${overflow},表格改为只读前 ${view.rows} 行`);
    return windows.with(idx, view);
  }
  // The chunks behind a view are the whole table.
  const halves = window.rows === undefined ? splitWindow(window) : null;
  if (!halves) {
    const record = store.runs.getWindow(runId, idx)!;
    const hint = messages(pipelineMessages).overflowHint(overflow);
    throw failWindow(attempt, record, error, hint);
  }
  const plan = splitPersistedWindow(store, runId, windows, idx, halves);
  console.info(
    `[extract] run=${runId} window=${idx + 1} ${overflow},按切片二分 → 共 ${plan.length} 窗`,
  );
  return plan;
}

/** Notes the failure with the window and tells which part of the record it concerns. */
function failWindow(
  { store, runId }: Attempt,
  record: WindowRecord,
  error: string,
  hint = "",
): ExtractionFailure {
  store.runs.upsertWindow({ ...record, status: "failed", error });
  const total = store.runs.listWindows(runId).length;
  const part = total > 1 ? messages(pipelineMessages).partFailed(record.idx + 1, total) : "";
  return new ExtractionFailure(part + error + hint);
}
