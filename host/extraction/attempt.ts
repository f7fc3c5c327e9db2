import type { Run, RunFailKind } from "#publishing";
import type { SqliteStoreImpl } from "#store";

/** Extraction can't go on; the message is for the user. */
export class ExtractionFailure extends Error {
  override name = "ExtractionFailure";
  readonly failKind: RunFailKind | undefined;

  constructor(message: string, failKind?: RunFailKind) {
    super(message);
    this.failKind = failKind;
  }
}

/**
 * One try at a run. While it waits, the run may be cancelled and even set going again: then this try is
 * over, and nothing may be written for it any more.
 */
export class Attempt {
  readonly store: SqliteStoreImpl;
  readonly runId: string;
  readonly generation: number;
  readonly signal: AbortSignal | undefined;

  constructor(store: SqliteStoreImpl, runId: string, generation: number, signal?: AbortSignal) {
    this.store = store;
    this.runId = runId;
    this.generation = generation;
    this.signal = signal;
  }

  /** The run as it is now, or null when this try is over. Ask after every wait and before you write. */
  current(): Run | null {
    const run = this.store.runs.getRun(this.runId);
    return run?.status === "running" && run.ingestGeneration === this.generation ? run : null;
  }

  /** The run, for callers that can't go on without it: throws when this try is over. */
  require(): Run {
    const run = this.current();
    if (!run) throw new ExtractionFailure(this.endedBy());
    return run;
  }

  /** What became of the run. */
  endedBy(): string {
    const run = this.store.runs.getRun(this.runId);
    if (run?.status === "running") return "这次整理已被新一次恢复接管";
    return `run 已${run?.status ?? "消失"}`;
  }
}
