import { newId, nowIso, type ChangedIds, type MemoryRef, type SqliteStoreImpl } from "#store";
import type { MemoryKind } from "#vocabulary";
import type { ChangeAccumulator } from "./changes.ts";
import { writeEdgeRow } from "./rows/edge-row.ts";
import { writeEventRow } from "./rows/event-row.ts";
import { writeNodeRow } from "./rows/node-row.ts";

const WRITERS = { node: writeNodeRow, event: writeEventRow, edge: writeEdgeRow };
const CHANGED = { node: "nodeIds", event: "eventIds", edge: "edgeIds" } as const satisfies Record<
  MemoryKind,
  keyof ChangedIds
>;

/**
 * Computes a memory's current row anew from its contributions, adds it to the memory's history and
 * names what changed in `changes`. Rows are written in no other way, except for what the user or a
 * policy decides about them.
 */
export function reproject(
  store: SqliteStoreImpl,
  memoryKind: MemoryKind,
  memoryId: string,
  reason: string,
  changes: ChangeAccumulator,
): void {
  const revision = store.changes.currentRevision() + 1;
  const versionId = newId("ver");
  const now = nowIso();
  const written = WRITERS[memoryKind](store, {
    memoryId,
    contributions: store.contributions.listByMemory(memoryKind, memoryId),
    evidence: store.evidence.listByMemory(memoryKind, memoryId, ["active"]),
    revision,
    versionId,
    now,
  });
  if (!written) return;
  const { derivedFromContribs, evidenceIds, sourceIds } = written.projection;
  store.versions.insert({
    versionId,
    memoryKind,
    memoryId,
    revision,
    projection: written.row,
    derivedFromContribs,
    reason,
    createdAt: now,
  });
  changes.add({ [CHANGED[memoryKind]]: [memoryId], evidenceIds, sourceIds });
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
