import { toJson } from "../sql/columns.ts";
import { LISTED } from "../sql/conditions.ts";
import type { MemoryRef } from "../provenance/contributions.ts";
import { detachDeletedSources } from "./deleted-source.ts";
import { Erasure } from "./erasure.ts";
import { SqliteDictionaryStore } from "../dictionary/dictionary.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import type { MemorySources } from "../provenance/evidence.ts";
import { FullTextIndex } from "../search/fulltext.ts";
import { nowIso } from "../ids.ts";
import { SqliteMetaStore } from "../meta.ts";
import { impactOn, MEMORY_EXISTS, memoriesTouching, type SourceDeletionImpact } from "./impact.ts";
import { compact, GENERATION_KEY, wipeTables } from "./wipe.ts";

/** "exclusive" also deletes the memories that only these records support, "cascade" the shared ones too. */
export type DeletionMode = "source_only" | "exclusive" | "cascade";

export type WipeCounts = {
  sources: number;
  chunks: number;
  nodes: number;
  edges: number;
  events: number;
  dictionary: number;
};

/** The JSON paths at which recorded operations hold a memory's own words. */
const WORDS = ["name", "aliases", "description", "title", "body", "assertedName", "attributes"]
  .map((field) => `'$.${field}'`)
  .join(", ");

const MANIFEST_TABLES = [
  "sources",
  "source_chunks",
  "graph_nodes",
  "graph_edges",
  "memory_events",
  "memory_contributions",
  "memory_evidence",
  "extraction_runs",
  "user_dictionary",
  "tags",
] as const;

const ID_COLUMNS = {
  nodeIds: ["graph_nodes", "node_id"],
  eventIds: ["memory_events", "event_id"],
  sourceIds: ["sources", "source_id"],
} as const;

/**
 * Deletion, which is for good, and what goes with it. Nothing here recomputes a memory: the caller
 * reprojects what `deleteSources` returns.
 */
export class SqliteAdminStore {
  readonly #db: SqlDatabase;
  readonly #userId: string;
  readonly #path: string;

  constructor(db: SqlDatabase, userId: string, path: string) {
    this.#db = db;
    this.#userId = userId;
    this.#path = path;
  }

  /** The memories that rest on any of the sources, each with all sources that support it. */
  memoriesTouching(sourceIds: string[]): MemorySources[] {
    return memoriesTouching(this.#db, sourceIds);
  }

  previewSourceDeletion(sourceIds: string[]): SourceDeletionImpact {
    return impactOn(this.#db, this.memoriesTouching(sourceIds), sourceIds);
  }

  /** Returns what `previewSourceDeletion` told and the touched memories that are still there. */
  deleteSources(
    sourceIds: string[],
    mode: DeletionMode,
  ): SourceDeletionImpact & { reproject: MemoryRef[] } {
    return this.#db.transaction(() => {
      const touched = this.memoriesTouching(sourceIds);
      const impact = impactOn(this.#db, touched, sourceIds);
      if (sourceIds.length === 0) return { ...impact, reproject: [] };
      this.#removeSources(sourceIds, mode === "source_only");

      const nodes = mode === "source_only" ? [] : [...impact.exclusiveNodes];
      const events = mode === "source_only" ? [] : [...impact.exclusiveEvents];
      if (mode === "cascade") {
        nodes.push(...impact.sharedNodes);
        events.push(...impact.sharedEvents);
      }
      this.deleteNodes(nodes);
      this.deleteEvents(events);
      // Memories that stay may lose words, too, which must leave their index.
      new Erasure(this.#db).request(
        impact.chunks > 0 ? ["chunk", "node", "event"] : ["node", "event"],
      );
      const deleted = { node: new Set(nodes), event: new Set(events), edge: new Set<string>() };
      const reproject = touched
        .filter(({ memoryKind, memoryId }) => !deleted[memoryKind].has(memoryId))
        .map(({ memoryKind, memoryId }) => ({ memoryKind, memoryId }));
      return { ...impact, reproject };
    });
  }

  /** Deletes the nodes with their edges and everything that hangs on either. */
  deleteNodes(nodeIds: string[]): void {
    if (nodeIds.length === 0) return;
    const ids = toJson(nodeIds);
    this.#db.transaction(() => {
      const edges = this.#db
        .prepare<{ id: string }>(
          `SELECT edge_id AS id FROM graph_edges WHERE from_node_id IN ${LISTED}
           UNION SELECT edge_id FROM graph_edges WHERE to_node_id IN ${LISTED}`,
        )
        .all(ids, ids);
      this.deleteEdges(edges.map(({ id }) => id));
      new FullTextIndex(this.#db, "node").remove(nodeIds);
      this.#delete(`graph_nodes WHERE node_id IN ${LISTED}`, ids);
      this.#deleteProvenance("node", ids);
      for (const side of ["a_id", "b_id"]) {
        this.#delete(`merge_candidates WHERE status = 'pending' AND ${side} IN ${LISTED}`, ids);
      }
      this.#delete(
        `semantic_embeddings WHERE content_kind = 'node' AND content_id IN ${LISTED}`,
        ids,
      );
      new SqliteDictionaryStore(this.#db).forgetNodes(nodeIds);
    });
  }

  /**
   * Deletes the edges with their contributions, evidence and versions, also where an edge
   * itself is gone already.
   */
  deleteEdges(edgeIds: string[]): void {
    const ids = toJson(edgeIds);
    this.#delete(`graph_edges WHERE edge_id IN ${LISTED}`, ids);
    this.#deleteProvenance("edge", ids);
  }

  deleteEvents(eventIds: string[]): void {
    if (eventIds.length === 0) return;
    const ids = toJson(eventIds);
    this.#db.transaction(() => {
      this.#db
        .prepare(`UPDATE memory_events SET supersedes_id = NULL WHERE supersedes_id IN ${LISTED}`)
        .run(ids);
      new FullTextIndex(this.#db, "event").remove(eventIds);
      this.#delete(`memory_events WHERE event_id IN ${LISTED}`, ids);
      this.#deleteProvenance("event", ids);
      this.#delete(
        `semantic_embeddings WHERE content_kind = 'event' AND content_id IN ${LISTED}`,
        ids,
      );
    });
  }

  /** Removes a memory's earlier words: its versions, and the texts in recorded operations on it. */
  forgetHistory({ memoryKind, memoryId }: MemoryRef): void {
    const ids = toJson([memoryId]);
    this.#delete(
      `memory_versions WHERE memory_kind = '${memoryKind}' AND memory_id IN ${LISTED}`,
      ids,
    );
    this.#forgetRecordedWords(ids);
  }

  /** Empties the memory and tells what was there. Call it outside any transaction. */
  wipeMemory(): WipeCounts {
    const counts = {
      sources: this.#count("sources"),
      chunks: this.#count("source_chunks"),
      nodes: this.#count("graph_nodes"),
      edges: this.#count("graph_edges"),
      events: this.#count("memory_events"),
      dictionary: this.#count("user_dictionary"),
    };
    wipeTables(this.#db);
    return counts;
  }

  /** A value that changes with every wipe. */
  generation(): string | null {
    return new SqliteMetaStore(this.#db).get(GENERATION_KEY);
  }

  /** Makes wiped content unrecoverable; a failure means that it may still be in the file. */
  compactAfterWipe(): void {
    compact(this.#db);
  }

  exportIds(): { nodeIds: string[]; eventIds: string[]; sourceIds: string[] } {
    const all = (kind: keyof typeof ID_COLUMNS) => this.idsAfter(kind, "", -1);
    return { nodeIds: all("nodeIds"), eventIds: all("eventIds"), sourceIds: all("sourceIds") };
  }

  /** The next so many ids of one kind, in their order. */
  idsAfter(kind: keyof typeof ID_COLUMNS, after: string, limit: number): string[] {
    const [table, id] = ID_COLUMNS[kind];
    return this.#db
      .prepare<{ id: string }>(
        `SELECT ${id} AS id FROM ${table} WHERE ${id} > ? ORDER BY ${id} LIMIT ?`,
      )
      .all(after, limit)
      .map((row) => row.id);
  }

  /** What an export would hold. Hidden and forgotten rows are subtracted, so that only indexes are read. */
  exportCounts(): { memory: number; knowledge: number; cognition: number } {
    const shown = (rows: string) =>
      this.#count(rows) -
      this.#count(`${rows} AND visibility = 'hidden'`) -
      this.#count(`${rows} AND call_policy = 'restricted' AND visibility <> 'hidden'`);
    const nodes = (assetClass: string) =>
      shown(
        `graph_nodes WHERE asset_class = '${assetClass}' AND lifecycle_status IN ('active', 'candidate')`,
      );
    return {
      memory: shown("memory_events WHERE true"),
      knowledge: nodes("knowledge"),
      cognition: nodes("cognition"),
    };
  }

  exportManifest(): {
    userId: string;
    dbPath: string;
    counts: Record<(typeof MANIFEST_TABLES)[number], number>;
    generatedAt: string;
  } {
    const counts = Object.fromEntries(
      MANIFEST_TABLES.map((table) => [table, this.#count(table)]),
    ) as Record<(typeof MANIFEST_TABLES)[number], number>;
    return { userId: this.#userId, dbPath: this.#path, counts, generatedAt: nowIso() };
  }

  vacuum(): void {
    this.#db.exec("VACUUM");
  }

  #removeSources(sourceIds: string[], keepStructure: boolean): void {
    const ids = toJson(sourceIds);
    const chunks = this.#db
      .prepare<{ id: string }>(
        `SELECT chunk_id AS id FROM source_chunks WHERE source_id IN ${LISTED}`,
      )
      .all(ids);
    new FullTextIndex(this.#db, "chunk").remove(chunks.map(({ id }) => id));
    new SqliteDictionaryStore(this.#db).removeSources(sourceIds);
    if (!keepStructure) {
      this.#db
        .prepare(
          `UPDATE memory_contributions SET status = 'retired', updated_at = ?
           WHERE source_id IN ${LISTED} AND status IN ('active', 'provisional')`,
        )
        .run(nowIso(), ids);
    }
    const dropped = keepStructure ? [] : this.#droppedMemories(ids);
    detachDeletedSources(this.#db, sourceIds, keepStructure);
    for (const [kind, memories] of Map.groupBy(dropped, ({ memoryKind }) => memoryKind)) {
      this.#deleteProvenance(kind, toJson(memories.map(({ memoryId }) => memoryId)));
    }
    this.#deleteOwnTags(ids);
    this.#delete(`sources WHERE source_id IN ${LISTED}`, ids);
  }

  /** A tag that only these sources have would still reveal what they were about. */
  #deleteOwnTags(ids: string): void {
    this.#db
      .prepare(
        `DELETE FROM tags WHERE tag_id IN (SELECT tag_id FROM source_tags WHERE source_id IN ${LISTED})
         AND NOT EXISTS (SELECT 1 FROM source_tags WHERE tag_id = tags.tag_id AND source_id NOT IN ${LISTED})
         AND NOT EXISTS (SELECT 1 FROM node_tags WHERE tag_id = tags.tag_id)`,
      )
      .run(ids, ids);
  }

  /**
   * Memories that a merge has dropped, with contributions of these sources. The kept memory
   * has copies of those.
   */
  #droppedMemories(sourceIds: string): MemoryRef[] {
    return this.#db
      .prepare<MemoryRef>(
        `SELECT DISTINCT memory_kind AS memoryKind, memory_id AS memoryId
         FROM memory_contributions AS said
         WHERE source_id IN ${LISTED} AND NOT ${MEMORY_EXISTS} AND NOT EXISTS (
           SELECT 1 FROM memory_contributions
           WHERE memory_kind = said.memory_kind AND memory_id = said.memory_id
             AND status IN ('active', 'provisional')
         )`,
      )
      .all(sourceIds);
  }

  #forgetRecordedWords(memoryIds: string): void {
    this.#db
      .prepare(
        `UPDATE operation_snapshots SET after_state = json_remove(after_state, ${WORDS}),
           before_state = json_remove(before_state, ${WORDS}, '$.keep', '$.drop'),
           -- Where nobody has asked in words, the names stand here too.
           request_text = iif(operation = 'merge' OR request_text LIKE '词典确认:%', '', request_text)
         WHERE EXISTS (SELECT 1 FROM json_each(targets) AS target WHERE target.value IN ${LISTED})`,
      )
      .run(memoryIds);
  }

  #deleteProvenance(kind: MemoryRef["memoryKind"], ids: string): void {
    for (const table of ["memory_contributions", "memory_evidence", "memory_versions"]) {
      this.#delete(`${table} WHERE memory_kind = '${kind}' AND memory_id IN ${LISTED}`, ids);
    }
    if (kind !== "edge") this.#forgetRecordedWords(ids);
  }

  #delete(fromWhere: string, ids: string): void {
    this.#db.prepare(`DELETE FROM ${fromWhere}`).run(ids);
  }

  #count(fromWhere: string): number {
    const row = this.#db.prepare<{ n: number }>(`SELECT count(*) AS n FROM ${fromWhere}`);
    return row.get()!.n;
  }
}
