import { toJson } from "../sql/columns.ts";
import type { SqlDatabase, SqlRow, SqlStatement } from "../sql/driver.ts";
import { RETRIEVAL_DIMENSIONS, retrievalSchema } from "../schema/retrieval-schema.ts";

export type RetrievalKind = "node" | "event" | "chunk";

/** A passage that can be found by its meaning. */
export type RetrievalUnit = {
  unitKey: string;
  kind: RetrievalKind;
  memoryId: string;
  /** The claim it was built from, for nodes and events. */
  contribId: string | null;
  chunkId: string | null;
  textHash: string;
  /** Of the model and of the way passages are cut. */
  modelRevision: string;
};

/** A long passage has several vectors, numbered by `part` from 0. */
export type RetrievalVectorRow = RetrievalUnit & { part: number; vector: Float32Array };

export type PassageVector = Pick<RetrievalVectorRow, "unitKey" | "textHash" | "vector">;

/** The memories and sources that a change touched. */
export type RetrievalChange = {
  nodeIds: readonly string[];
  eventIds: readonly string[];
  sourceIds: readonly string[];
};

const TARGETS: Record<RetrievalKind, string> = {
  node: "SELECT node_id AS id FROM graph_nodes WHERE node_id > ? ORDER BY node_id LIMIT ?",
  event: "SELECT event_id AS id FROM memory_events WHERE event_id > ? ORDER BY event_id LIMIT ?",
  chunk: `SELECT chunk_id AS id FROM source_chunks JOIN sources USING (source_id)
    WHERE chunk_id > ? AND source_chunks.content_version = sources.content_version
    ORDER BY chunk_id LIMIT ?`,
};

/** The vectors of all passages. The library itself drops those whose text has changed. */
export class SqliteRetrievalIndexStore {
  readonly #db: SqlDatabase;
  readonly #state: SqlStatement;
  readonly #remove: SqlStatement;
  readonly #insert: SqlStatement;
  readonly #prune: SqlStatement;
  readonly #page: SqlStatement;

  constructor(db: SqlDatabase) {
    db.exec(retrievalSchema);
    this.#db = db;
    this.#state = db.prepare(
      "SELECT text_hash, model_revision FROM retrieval_embeddings WHERE unit_key = ? LIMIT 1",
    );
    this.#remove = db.prepare("DELETE FROM retrieval_embeddings WHERE unit_key = ?");
    this.#insert = db.prepare(
      `INSERT INTO retrieval_embeddings (unit_key, part, memory_kind, memory_id, contrib_id,
         chunk_id, text_hash, model_revision, vector)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    );
    this.#prune = db.prepare(
      `DELETE FROM retrieval_embeddings WHERE memory_kind = ? AND memory_id = ?
         AND unit_key NOT IN (SELECT value FROM json_each(?))`,
    );
    this.#page = db.prepare(
      `SELECT * FROM retrieval_embeddings
       WHERE model_revision = ? AND (unit_key, part) > (?, ?)
       ORDER BY unit_key, part LIMIT ?`,
    );
  }

  /** The next ids after `after`; chunks only in the current version of their source. */
  targets(kind: RetrievalKind, after = "", limit = 128): string[] {
    return this.#db
      .prepare<{ id: string }>(TARGETS[kind])
      .all(after, limit)
      .map((row) => row.id);
  }

  /**
   * The chunks that a change may have left without vectors: those of the sources, and those that
   * the memories quote.
   */
  chunksWithoutVectors(change: RetrievalChange, modelRevision: string): string[] {
    return this.#db
      .prepare<{ id: string }>(
        `WITH touched AS (
           SELECT chunk_id FROM source_chunks
             WHERE source_id IN (SELECT value FROM json_each(@sourceIds))
           UNION SELECT chunk_id FROM memory_evidence
             WHERE memory_kind = 'node' AND memory_id IN (SELECT value FROM json_each(@nodeIds))
           UNION SELECT chunk_id FROM memory_evidence
             WHERE memory_kind = 'event' AND memory_id IN (SELECT value FROM json_each(@eventIds))
         )
         SELECT chunk_id AS id FROM touched JOIN source_chunks USING (chunk_id)
           JOIN sources USING (source_id)
         WHERE source_chunks.content_version = sources.content_version AND NOT EXISTS (
           SELECT 1 FROM retrieval_embeddings AS stored
           WHERE stored.chunk_id = touched.chunk_id AND stored.model_revision = @modelRevision
         )
         ORDER BY chunk_id`,
      )
      .all({
        sourceIds: toJson(change.sourceIds),
        nodeIds: toJson(change.nodeIds),
        eventIds: toJson(change.eventIds),
        modelRevision,
      })
      .map((row) => row.id);
  }

  /** Those of the memories that have no vectors at all, or a claim without any. */
  withoutVectors(kind: RetrievalKind, memoryIds: readonly string[], modelRevision: string) {
    return this.#db
      .prepare<{ id: string }>(
        `SELECT value AS id FROM json_each(@memoryIds)
         WHERE NOT EXISTS (
           SELECT 1 FROM retrieval_embeddings
           WHERE memory_kind = @kind AND memory_id = value AND model_revision = @modelRevision
         ) OR EXISTS (
           SELECT 1 FROM memory_contributions AS claim
           WHERE memory_kind = @kind AND memory_id = value AND status IN ('provisional', 'active')
             AND NOT EXISTS (
               SELECT 1 FROM retrieval_embeddings AS stored
               WHERE stored.contrib_id = claim.contrib_id AND model_revision = @modelRevision
             )
         )`,
      )
      .all({ kind, memoryIds: toJson(memoryIds), modelRevision })
      .map((row) => row.id);
  }

  /** What the stored vectors of a passage were made from; null when there are none. */
  state(unitKey: string): Pick<RetrievalUnit, "textHash" | "modelRevision"> | null {
    const row = this.#state.get(unitKey);
    return (
      row && { textHash: row.text_hash as string, modelRevision: row.model_revision as string }
    );
  }

  /** Replaces all vectors of the passage. */
  replace(unit: RetrievalUnit, vectors: readonly ArrayLike<number>[]): void {
    const checked = vectors.map((vector) => usable(Float32Array.from(vector)));
    if (checked.length === 0) throw new Error("invalid_retrieval_embedding");
    this.#db.transaction(() => {
      this.#remove.run(unit.unitKey);
      for (const [part, vector] of checked.entries()) {
        this.#insert.run(
          unit.unitKey,
          part,
          unit.kind,
          unit.memoryId,
          unit.contribId,
          unit.chunkId,
          unit.textHash,
          unit.modelRevision,
          new Uint8Array(vector.buffer),
        );
      }
    });
  }

  /** Drops the memory's vectors except those of the given passages. */
  prune(kind: RetrievalKind, memoryId: string, keepUnitKeys: readonly string[]): void {
    this.#prune.run(kind, memoryId, toJson(keepUnitKeys));
  }

  /** All vectors of one model revision in no certain order, those of one passage together. */
  *vectors(modelRevision: string): Generator<PassageVector> {
    // In the order of the table: following an index from row to row takes several times as long.
    const rows = this.#db
      .prepare(
        "SELECT unit_key, text_hash, vector FROM retrieval_embeddings WHERE +model_revision = ?",
      )
      .iterate(modelRevision);
    for (const { unit_key, text_hash, vector } of rows) {
      yield {
        unitKey: unit_key as string,
        textHash: text_hash as string,
        vector: floats(vector as Uint8Array<ArrayBuffer>),
      };
    }
  }

  /** Whether there is any vector of this model revision. */
  isFilled(modelRevision: string): boolean {
    const found = this.#db
      .prepare("SELECT 1 FROM retrieval_embeddings WHERE model_revision = ? LIMIT 1")
      .get(modelRevision);
    return found !== null;
  }

  /** The next vectors of one model revision; the last row read says where to go on. */
  page(
    modelRevision: string,
    after: { unitKey: string; part: number } = { unitKey: "", part: -1 },
    limit = 128,
  ): RetrievalVectorRow[] {
    return this.#page
      .all(modelRevision, after.unitKey, after.part, Math.max(1, limit))
      .map(readVector);
  }
}

function readVector(row: SqlRow): RetrievalVectorRow {
  return {
    unitKey: row.unit_key as string,
    part: row.part as number,
    kind: row.memory_kind as RetrievalKind,
    memoryId: row.memory_id as string,
    contribId: row.contrib_id as string | null,
    chunkId: row.chunk_id as string | null,
    textHash: row.text_hash as string,
    modelRevision: row.model_revision as string,
    vector: usable(floats(row.vector as Uint8Array<ArrayBuffer>)),
  };
}

function floats(bytes: Uint8Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  // Floats must begin at a multiple of 4 bytes, as a copy does.
  const { buffer, byteOffset, length } = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
  return new Float32Array(buffer, byteOffset, length / 4);
}

/** A vector of the right length whose values are all finite and not all zero. */
function usable(vector: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  const total = vector.reduce((sum, value) => sum + Math.abs(value), 0);
  if (vector.length === RETRIEVAL_DIMENSIONS && total > 0 && total < Infinity) return vector;
  throw new Error("invalid_retrieval_embedding");
}
