import { withMemoryTx } from "#memory";
import type { SqliteStoreImpl } from "#store";

/**
 * Announces the stored text of a record that waits for a model. Otherwise only the end of its run would,
 * and until then search by meaning wouldn't know the text.
 */
export function announceParkedText(store: SqliteStoreImpl, sourceId: string): void {
  withMemoryTx(store, `parked:${sourceId}`, (changes) => changes.add({ sourceIds: [sourceId] }));
}
