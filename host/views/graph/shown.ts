import type { MemoryEventRecord, NodeRecord, SqliteStoreImpl } from "#store";

/**
 * Whether a memory appears in the window's lists and drawings at all. One that nothing supports any more,
 * as its record was read again or couldn't be read, has nothing to show.
 */
export function shown<Row extends NodeRecord | MemoryEventRecord>(row: Row | null): row is Row {
  if (!row || row.visibility === "hidden" || row.candidateReason === "run_failed") return false;
  return row.lifecycleStatus === "active" || row.lifecycleStatus === "candidate";
}

/** A node that can be opened, also after another has taken its place. */
export function visibleNode(store: SqliteStoreImpl, nodeId: string): NodeRecord | null {
  const node = store.graph.getNode(nodeId);
  return node?.visibility === "hidden" ? null : node;
}

/** The same for a node that an older answer or card names: what has been joined since is found as what it became. */
export function openedNode(store: SqliteStoreImpl, nodeId: string): NodeRecord | null {
  const isMerged = store.graph.getNode(nodeId) === null;
  return visibleNode(store, (isMerged && store.merges.keptFor(nodeId)) || nodeId);
}

/** The nodes that changed last come first, as in every list of the store. */
export function newestFirst(nodes: Iterable<NodeRecord>): NodeRecord[] {
  return [...nodes].toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt));
}
