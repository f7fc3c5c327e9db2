import type { ExtractFailKind, ExtractStatus, SourceListItem, WaitReason } from "#api";
import { withUnstoredFailure } from "#intake";
import type { Run } from "#publishing";
import type { SourceRecord, SqliteStoreImpl } from "#store";

/**
 * How far a record is read, by its latest run. Records of early releases have no run, only the time at
 * which they were read.
 */
export function extractStatusOf(source: SourceRecord, run: Run | null): ExtractStatus {
  return run?.status ?? (extractedAtOf(source) === null ? "interrupted" : "done");
}

export function extractedAtOf({ pipelineStats }: SourceRecord): string | null {
  const { extractedAt } = pipelineStats;
  return typeof extractedAt === "string" ? extractedAt : null;
}

/** The error that the record itself remembers. */
export function lastErrorOf({ pipelineStats }: SourceRecord): string | null {
  const { lastError } = pipelineStats;
  return typeof lastError === "string" && lastError.trim() ? lastError : null;
}

/** A recorded kind of failure, if it is one that the window has an answer for. */
export function failKindFor(recorded: unknown): ExtractFailKind | null {
  return recorded === "vision_unsupported" || recorded === "quality" ? recorded : null;
}

/** A model is the only thing that runs wait for. */
export function waitReasonOf(run: Run | null): WaitReason | null {
  return run?.status === "waiting" ? "no_model" : null;
}

/** The latest run of each record, and how many of its windows are read. */
export class LatestRuns {
  readonly #runs: Map<string, Run>;
  readonly #windows: ReturnType<SqliteStoreImpl["runs"]["countWindows"]>;

  constructor(store: SqliteStoreImpl, sourceIds: readonly string[]) {
    this.#runs = store.runs.latestRuns(sourceIds);
    for (const [sourceId, run] of this.#runs)
      this.#runs.set(sourceId, withUnstoredFailure(store, run));
    this.#windows = store.runs.countWindows([...this.#runs.values()].map(({ runId }) => runId));
  }

  of(sourceId: string): Run | null {
    return this.#runs.get(sourceId) ?? null;
  }

  /** Null where one window holds the whole record. */
  windowsOf(sourceId: string): SourceListItem["windows"] {
    const counts = this.#windows.get(this.#runs.get(sourceId)?.runId ?? "");
    return counts && counts.total > 1 ? { done: counts.done, total: counts.total } : null;
  }
}
