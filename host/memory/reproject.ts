import type { MemoryRef, SqliteStoreImpl } from "#store";
import type { MemoryKind, Scope } from "#vocabulary";
import type { ChangeAccumulator } from "./changes.ts";

/** Where a memory holds when nothing says more. */
export const DEFAULT_SCOPE: Readonly<Scope> = { level: "task" };

/**
 * Computes a memory's current row anew from its contributions, adds a version to its history and names
 * both in `changes`. Nothing else writes current rows, except for what only the user or a policy decides.
 */
export function reproject(
  _store: SqliteStoreImpl,
  _memoryKind: MemoryKind,
  _memoryId: string,
  _reason: string,
  _changes: ChangeAccumulator,
): void {
  throw new Error("Memories cannot be projected yet");
}

/** Reprojects each of the memories once, however often it is listed. */
export function reprojectMany(
  store: SqliteStoreImpl,
  memories: readonly MemoryRef[],
  reason: string,
  changes: ChangeAccumulator,
): void {
  const distinct = new Map(
    memories.map((memory) => [`${memory.memoryKind} ${memory.memoryId}`, memory]),
  );
  for (const { memoryKind, memoryId } of distinct.values()) {
    reproject(store, memoryKind, memoryId, reason, changes);
  }
}
