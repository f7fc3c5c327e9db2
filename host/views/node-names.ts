import type { MemoryEventRecord, SqliteStoreImpl } from "#store";

/** Tells what a node is called; null when it is gone. Events keep the ids of people who were deleted. */
export type NodeNames = (nodeId: string | null | undefined) => string | null;

/** For one request: a name is looked up once and does not change meanwhile. */
export function nameResolver(store: SqliteStoreImpl): NodeNames {
  const names = new Map<string, string | null>();
  return (nodeId) =>
    nodeId ? names.getOrInsertComputed(nodeId, () => store.graph.nameOf(nodeId) || null) : null;
}

/** The nodes that there still are, with their names. */
export function named(nodeIds: readonly string[], nameOf: NodeNames) {
  return nodeIds.flatMap((nodeId) => {
    const name = nameOf(nodeId);
    return name ? { nodeId, name } : [];
  });
}

/** The nodes that an event hangs on, each once. */
export function memoryAnchors(event: MemoryEventRecord): string[] {
  const { participants, projectId, ownerId, entityId, subjectId } = event;
  const anchors = [...participants, projectId, ownerId, entityId, subjectId];
  return [...new Set(anchors)].filter((id): id is string => Boolean(id));
}
