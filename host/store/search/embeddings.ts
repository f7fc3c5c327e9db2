import { toJson } from "../sql/columns.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { plain, recordTable, type ColumnForm } from "../sql/record-table.ts";

/** The vector of one node or event, kept so that the same text is never embedded twice. */
export type CachedEmbedding = {
  /** Chosen by the caller from everything the vector depends on. */
  cacheKey: string;
  modelId: string;
  modelRevision: string;
  contentKind: "node" | "event";
  contentId: string;
  contentVersion: string;
  policyVersion: string;
  textHash: string;
  dimensions: number;
  vector: Float32Array;
  createdAt: string;
};

/** Bytes that make no whole number of floats are read as an empty vector. */
const floats: ColumnForm<Float32Array> = {
  read: (stored) =>
    stored instanceof Uint8Array && stored.length % 4 === 0
      ? new Float32Array(stored.slice().buffer)
      : new Float32Array(),
  write: (vector) => vector && new Uint8Array(vector.buffer, vector.byteOffset, vector.byteLength),
};

const EMBEDDINGS = recordTable<CachedEmbedding>("semantic_embeddings", "cacheKey", {
  cacheKey: plain,
  modelId: plain,
  modelRevision: plain,
  contentKind: plain,
  contentId: plain,
  contentVersion: plain,
  policyVersion: plain,
  textHash: plain,
  dimensions: plain,
  vector: floats,
  createdAt: plain,
});

/** One vector at most for every node and event, from which topics are grouped. */
export class SqliteEmbeddingStore {
  readonly #db: SqlDatabase;
  readonly #removeFor: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#removeFor = db.prepare(
      "DELETE FROM semantic_embeddings WHERE content_kind = ? AND content_id = ?",
    );
  }

  /** By cache key; a damaged vector counts as missing. */
  getMany(cacheKeys: readonly string[]): Map<string, CachedEmbedding> {
    const condition = "WHERE cache_key IN (SELECT value FROM json_each(?))";
    const records = EMBEDDINGS.select(this.#db, condition, toJson(cacheKeys)).filter(isWhole);
    return new Map(records.map((record) => [record.cacheKey, record]));
  }

  /** All or none. A vector replaces every other one of the same node or event. */
  putMany(embeddings: readonly CachedEmbedding[]): void {
    const removeOthers = this.#db.prepare(
      "DELETE FROM semantic_embeddings WHERE content_kind = ? AND content_id = ? AND cache_key <> ?",
    );
    const put = this.#db.prepare(
      `${EMBEDDINGS.insertSql} ON CONFLICT (cache_key) DO UPDATE SET
         vector = excluded.vector, dimensions = excluded.dimensions,
         created_at = excluded.created_at`,
    );
    this.#db.transaction(() => {
      for (const embedding of embeddings) {
        if (!isWhole(embedding)) throw new Error("invalid_embedding");
        removeOthers.run(embedding.contentKind, embedding.contentId, embedding.cacheKey);
        put.run(...EMBEDDINGS.toParameters(embedding));
      }
    });
  }

  removeFor(contentKind: CachedEmbedding["contentKind"], contentId: string): void {
    this.#removeFor.run(contentKind, contentId);
  }

  clear(): void {
    this.#db.exec("DELETE FROM semantic_embeddings");
  }
}

function isWhole({ vector, dimensions }: CachedEmbedding): boolean {
  let sum = 0;
  for (let at = 0; at < vector.length; at++) sum += vector[at]!;
  return vector.length > 0 && vector.length === dimensions && Number.isFinite(sum);
}
