import type { MemoryRef } from "../provenance/contributions.ts";
import type { MemorySources } from "../provenance/evidence.ts";
import { parseJson, toJson } from "../sql/columns.ts";
import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";

/** What the deletion of some records does to the memories built from them. */
export type SourceDeletionImpact = {
  /** How many of the given records exist. */
  sources: number;
  chunks: number;
  /** Memories that no other record supports, and those that only these records once supported. */
  exclusiveNodes: string[];
  sharedNodes: string[];
  edges: number;
  events: number;
  exclusiveEvents: string[];
  sharedEvents: string[];
};

/** Whether the memory that a row names has a row of its own. */
export const MEMORY_EXISTS = `CASE memory_kind
  WHEN 'node' THEN EXISTS (SELECT 1 FROM graph_nodes WHERE node_id = memory_id)
  WHEN 'event' THEN EXISTS (SELECT 1 FROM memory_events WHERE event_id = memory_id)
  ELSE EXISTS (SELECT 1 FROM graph_edges WHERE edge_id = memory_id) END`;

/** The memories that rest on any of the sources, each with all sources that support it. */
export function memoriesTouching(db: SqlDatabase, sourceIds: string[]): MemorySources[] {
  return db
    .prepare<{ kind: MemoryRef["memoryKind"]; id: string; sources: string }>(
      `WITH given AS MATERIALIZED (SELECT value FROM json_each(?)),
       touched AS MATERIALIZED (
         SELECT kind, id, min(place) AS place FROM (
           SELECT memory_kind AS kind, memory_id AS id, 0 AS place FROM memory_evidence
           WHERE source_id IN given AND status = 'active'
           UNION ALL
           SELECT memory_kind, memory_id, 1 FROM memory_contributions
           WHERE source_id IN given AND status IN ('active', 'provisional')
         ) GROUP BY kind, id
       )
       SELECT kind, id, (
         SELECT json_group_array(source_id) FROM (
           SELECT source_id FROM memory_evidence
           WHERE memory_kind = touched.kind AND memory_id = touched.id AND status = 'active'
           UNION
           SELECT source_id FROM memory_contributions
           WHERE memory_kind = touched.kind AND memory_id = touched.id AND status IN ('active', 'provisional')
         ) WHERE source_id IS NOT NULL
       ) AS sources
       FROM touched ORDER BY place`,
    )
    .all(toJson(sourceIds))
    .map(({ kind, id, sources }) => ({
      memoryKind: kind,
      memoryId: id,
      sourceIds: parseJson<string[]>(sources, []),
    }));
}

/**
 * Divides the memories found by `memoriesTouching` into exclusive and shared ones, and adds what the
 * sources have left behind.
 */
export function impactOn(
  db: SqlDatabase,
  touched: MemorySources[],
  sourceIds: string[],
): SourceDeletionImpact {
  const given = new Set(sourceIds);
  const known = new Set(touched.map(({ memoryId }) => memoryId));
  const abandoned = abandonedBy(db, sourceIds).filter(({ memoryId }) => !known.has(memoryId));
  const memories = [...touched, ...abandoned.map((memory) => ({ ...memory, sourceIds: [] }))];
  const idsOf = (kind: MemoryRef["memoryKind"], exclusive: boolean) =>
    memories
      .filter((memory) => memory.memoryKind === kind)
      .filter((memory) => memory.sourceIds.every((id) => given.has(id)) === exclusive)
      .map((memory) => memory.memoryId);
  const countIn = (table: "sources" | "source_chunks") =>
    db
      .prepare<{ n: number }>(`SELECT count(*) AS n FROM ${table} WHERE source_id IN ${LISTED}`)
      .get(toJson(sourceIds))!.n;
  const exclusiveEvents = idsOf("event", true);
  const sharedEvents = idsOf("event", false);
  return {
    sources: countIn("sources"),
    chunks: countIn("source_chunks"),
    exclusiveNodes: idsOf("node", true),
    sharedNodes: idsOf("node", false),
    edges: touched.filter((memory) => memory.memoryKind === "edge").length,
    events: exclusiveEvents.length + sharedEvents.length,
    exclusiveEvents,
    sharedEvents,
  };
}

/** What a cancelled or repeated reading of the sources has left: only the user has said more about it. */
function abandonedBy(db: SqlDatabase, sourceIds: string[]): MemoryRef[] {
  return db
    .prepare<MemoryRef>(
      `WITH given AS MATERIALIZED (SELECT value FROM json_each(?))
       SELECT DISTINCT memory_kind AS memoryKind, memory_id AS memoryId
       FROM memory_contributions AS said
       WHERE source_id IN given AND status NOT IN ('active', 'provisional') AND ${MEMORY_EXISTS}
         AND NOT EXISTS (
           SELECT 1 FROM memory_contributions
           WHERE memory_kind = said.memory_kind AND memory_id = said.memory_id
             AND (source_id NOT IN given OR (status IN ('active', 'provisional') AND origin <> 'user'))
         )`,
    )
    .all(toJson(sourceIds));
}
