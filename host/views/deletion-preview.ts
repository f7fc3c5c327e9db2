import type { DeletionImpact } from "#api";
import type { SqliteStoreImpl } from "#store";
import { ReadingThread } from "#threads";
import type { questions } from "./deletion-worker.ts";

const thread = new ReadingThread<typeof questions>(
  new URL("./deletion-worker.ts", import.meta.url),
);

/** What deleting these records would take with it, found without holding the event loop. */
export function deletionPreview(
  store: SqliteStoreImpl,
  sourceIds: string[],
): Promise<DeletionImpact> {
  return thread.ask(store, "deletionImpact", sourceIds);
}
