import type { SqliteStoreImpl } from "#store";
import { evidenceAfterMerge } from "./merged-node.ts";

/** Followed by a person's node id: whether the user counts that person as family. */
export const FAMILY_PREFIX = "graph-growth:family:";
/** Followed by a digest: one occasion on which the user was occupied with the entities in its `nodeIds`. */
export const ATTENTION_PREFIX = "graph-growth:attention:";

export type FamilyRecord = {
  isFamily: boolean;
  evidenceIds: string[];
  snapshotId: string;
  actor: "user" | "model";
  at: string;
};

export function familyRecordOf(store: SqliteStoreImpl, nodeId: string): FamilyRecord | null {
  return store.settings.get(`${FAMILY_PREFIX}${nodeId}`) as FamilyRecord | null;
}

/** Hands the family mark and the attention of a merged entity to the one that stays; the later mark holds. */
export function moveEntityMarks(store: SqliteStoreImpl, droppedId: string, keptId: string): void {
  const [dropped, kept] = [droppedId, keptId].map((nodeId) => familyRecordOf(store, nodeId));
  const latest = dropped && (!kept || dropped.at > kept.at) ? dropped : kept;
  if (latest) {
    const evidenceIds = evidenceAfterMerge(store, latest.evidenceIds, { droppedId, keptId });
    store.settings.set(`${FAMILY_PREFIX}${keptId}`, { ...latest, evidenceIds });
    store.settings.delete(`${FAMILY_PREFIX}${droppedId}`);
  }
  for (const [key, value] of store.settings.withPrefix(ATTENTION_PREFIX, droppedId)) {
    const event = value as { nodeIds: string[] };
    const nodeIds = new Set(event.nodeIds.map((id) => (id === droppedId ? keptId : id)));
    store.settings.set(key, { ...event, nodeIds: [...nodeIds].toSorted() });
  }
}
