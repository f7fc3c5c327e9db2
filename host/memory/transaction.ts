import { nowIso, type ChangedIds, type SqliteStoreImpl, type Synchronous } from "#store";
import { ChangeAccumulator } from "./changes.ts";
import { emitMemoryChanged } from "./notices.ts";
import { currentWriteOrigin } from "./write-origin.ts";

export type MemoryTxResult<T> = {
  result: T;
  /** The library's revision after the transaction; the same as before when nothing changed. */
  revision: number;
  changed: ChangedIds;
};

/**
 * The one way to change memories. Everything that `work` writes commits together with one new revision,
 * and then the listeners hear of it; if it throws, nothing of this happens. Without any id in `changes`
 * there is no new revision. Inside another transaction all of it waits for that one's commit.
 */
export function withMemoryTx<T>(
  store: SqliteStoreImpl,
  reason: string,
  work: (changes: ChangeAccumulator) => Synchronous<T>,
): MemoryTxResult<T> {
  const at = nowIso();
  const changes = new ChangeAccumulator();
  return store.transaction(() => {
    const result = work(changes) as T;
    const { changed } = changes;
    if (changes.isEmpty) return { result, revision: store.changes.currentRevision(), changed };

    const revision = store.changes.bump(changed, reason, at);
    const event = { libraryId: store.libraryId, revision, changed, reason, at };
    const origin = currentWriteOrigin();
    store.afterCommit(() => emitMemoryChanged(origin ? { ...event, origin } : event));
    return { result, revision, changed };
  });
}
