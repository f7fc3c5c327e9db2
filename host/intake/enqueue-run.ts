import type { CleanEngine } from "#api";
import { config } from "#configuration";
import { engineWaitReason } from "#engine";
import { cancelRun, createRun, type Run, type RunParams } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import type { RunKind } from "#vocabulary";
import { announceParkedText } from "./parked-text.ts";

export type RunRequest = {
  sourceId: string;
  kind: RunKind;
  /** Of an increment: the ordinal of the first new chunk. */
  cursor?: number | undefined;
  context?: string | undefined;
  /** The default model when absent or null. */
  engine?: CleanEngine | null | undefined;
  extractView?: { kind: "table_head"; rows: number } | null | undefined;
};

/** The run that will read a record: its live one, else a new one. */
export async function enqueueRun(store: SqliteStoreImpl, request: RunRequest): Promise<Run> {
  const waitReason = await engineWaitReason(request.engine);
  return enqueueRunNow(store, request, waitReason);
}

/**
 * The same for callers who have asked whether a model answers, once for a whole batch. Nothing comes
 * between the look for a live run and the new one, so a record never has two.
 */
export function enqueueRunNow(
  store: SqliteStoreImpl,
  request: RunRequest,
  waitReason: "no_model" | null,
): Run {
  const { sourceId, kind } = request;
  return store.transaction(() => {
    const source = store.sources.get(sourceId);
    if (!source) throw new Error(`enqueueRun: 来源不存在 ${sourceId}`);

    const runs = store.runs.listRunsBySource(sourceId);
    const live = runs.find(({ status }) => status === "queued" || status === "running");
    if (live) return live;
    cancelWaitingRuns(store, sourceId);
    if (waitReason && source.chunkCount > 0) announceParkedText(store, sourceId);

    return createRun(store, {
      sourceId,
      contentVersion: source.contentVersion,
      kind,
      coverage: { anchors: [] },
      params: paramsOf(request, waitReason),
      initialStatus: waitReason ? "waiting" : "queued",
    });
  });
}

/** For a record that gets a new run, which reads all that these were waiting to read. */
export function cancelWaitingRuns(store: SqliteStoreImpl, sourceId: string): void {
  for (const { runId, status } of store.runs.listRunsBySource(sourceId))
    if (status === "waiting") cancelRun(store, runId);
}

function paramsOf(request: RunRequest, waitReason: "no_model" | null): RunParams {
  const { cursor, context, engine, extractView } = request;
  return {
    ...(cursor !== undefined && { cursor }),
    ...(context && { context }),
    ...(engine && { engine }),
    extractView: extractView ? { kind: extractView.kind, rows: extractView.rows } : null,
    tableRows: config.KESTRILON_EXTRACT_TABLE_ROWS,
    ...(waitReason && { waitReason }),
  };
}

/** How many runs of the library are about to be read or being read, whoever holds them. */
export function activeRunCount(store: SqliteStoreImpl): number {
  return store.runs.countByStatus(["queued", "running"]);
}
