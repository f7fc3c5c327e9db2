import type { MemoryEventRecord, NodeRecord, SqliteStoreImpl } from "#store";
import type { CallPolicy, LifecycleStatus, VerificationStatus, Visibility } from "#vocabulary";

/** A node or an event. Only these are judged and reclassified by users, not the relations between them. */
export type Memory = { id: string; title: string; body: string } & (
  | { kind: "node"; row: NodeRecord }
  | { kind: "event"; row: MemoryEventRecord }
);

export function findMemory(
  store: SqliteStoreImpl,
  kind: Memory["kind"],
  id: string,
): Memory | null {
  if (kind === "node") {
    const row = store.graph.getNode(id);
    return row && { kind, id, title: row.name, body: row.description, row };
  }
  const row = store.memory.get(id);
  return row && { kind, id, title: row.title, body: row.body, row };
}

/** The entities and events that an opinion about the memory concerns. */
export function subjectMatterOf(
  memory: Memory,
): Pick<NodeRecord, "aboutEntityIds" | "sourceEventIds"> {
  if (memory.kind === "event") return { aboutEntityIds: [], sourceEventIds: [memory.id] };
  const { aboutEntityIds, sourceEventIds } = memory.row;
  return { aboutEntityIds, sourceEventIds };
}

/** What is decided about a memory itself and no contribution says; reproject the memory afterwards. */
export type Standing = {
  lifecycleStatus?: LifecycleStatus;
  verificationStatus?: VerificationStatus;
  /** For nodes. */
  supersededBy?: string;
};

export function writeStanding(store: SqliteStoreImpl, memory: Memory, standing: Standing): void {
  if (memory.kind === "node") {
    store.graph.writeNode({ ...memory.row, ...standing }, memory.row.searchText);
  } else {
    const { supersededBy: _, ...ofEvent } = standing;
    store.memory.writeEvent({ ...memory.row, ...ofEvent }, `${memory.title} ${memory.body}`);
  }
}

/** Sets the title that a memory keeps while no valid contribution gives one; reproject the memory afterwards. */
export function writeTitle(store: SqliteStoreImpl, memory: Memory, title: string): void {
  if (memory.kind === "node") store.graph.writeNode({ ...memory.row, name: title }, "");
  else store.memory.writeEvent({ ...memory.row, title }, "");
}

/** Sets who may see a memory; no contribution ever changes that. */
export function patchAccess(
  store: SqliteStoreImpl,
  kind: Memory["kind"],
  id: string,
  access: { callPolicy?: CallPolicy; visibility?: Visibility },
): void {
  if (kind === "node") store.graph.patchNode(id, access);
  else store.memory.patchEvent(id, access);
}

/** Whether an id names an entity of the graph. */
export function isEntity(store: SqliteStoreImpl, nodeId: string | null | undefined): boolean {
  return Boolean(nodeId) && store.graph.getNode(nodeId!)?.assetClass === "entity";
}
