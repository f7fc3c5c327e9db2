import type { MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";

/** What one window brought into the library. */
export type WindowPublishOutcome = {
  /** Nodes that the window was the first of its run to speak of. */
  nodeIds: string[];
  edgeIds: string[];
  eventIds: string[];
  /** Words that the user is newly asked about. */
  dictionaryPending: number;
};

/**
 * Turns all staged windows of a running run into memories, in one transaction with one revision and one
 * notice. Null when the run is not running any more.
 */
export function publishRun(
  _store: SqliteStoreImpl,
  _runId: string,
): MemoryTxResult<WindowPublishOutcome[] | null> {
  throw new Error("publishRun is being written");
}
