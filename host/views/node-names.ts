import type { MemoryEventRecord, SqliteStoreImpl } from "#store";

/** Tells what a node is called; of one that is gone only the id is left. */
export type NodeNames = (nodeId: string) => string;

/** For one request: a name is looked up once and does not change meanwhile. */
export function nameResolver(store: SqliteStoreImpl): NodeNames {
  const names = new Map<string, string>();
  return (nodeId) => {
    const name = names.get(nodeId) ?? store.graph.nameOf(nodeId) ?? nodeId;
    names.set(nodeId, name);
    return name;
  };
}

/** The nodes that an event hangs on, each once. */
export function memoryAnchors(event: MemoryEventRecord): string[] {
  const { participants, projectId, ownerId, entityId, subjectId } = event;
  const anchors = [...participants, projectId, ownerId, entityId, subjectId];
  return [...new Set(anchors)].filter((id): id is string => Boolean(id));
}
