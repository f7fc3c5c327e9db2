import type { DeletionImpact } from "#api";
import type { SourceDeletionImpact, SqliteStoreImpl } from "#store";

/** What deleting these records would take with it. */
export function deletionImpact(store: SqliteStoreImpl, sourceIds: string[]): DeletionImpact {
  return namedImpact(store, store.admin.previewSourceDeletion(sourceIds));
}

/** An impact with the names of its memories, which must not be deleted yet. */
export function namedImpact(store: SqliteStoreImpl, impact: SourceDeletionImpact): DeletionImpact {
  const { sources, chunks, edges, events } = impact;
  const asset = (nodeId: string) => ({ nodeId, name: store.graph.nameOf(nodeId) ?? nodeId });
  const event = (eventId: string) => ({ eventId, title: store.memory.titleOf(eventId) ?? eventId });
  return {
    sources,
    chunks,
    exclusiveAssets: impact.exclusiveNodes.map(asset),
    sharedAssets: impact.sharedNodes.map(asset),
    edges,
    events,
    exclusiveEvents: impact.exclusiveEvents.map(event),
    sharedEvents: impact.sharedEvents.map(event),
  };
}
