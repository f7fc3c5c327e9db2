/** The length of every vector that the passage model gives. */
export const RETRIEVAL_DIMENSIONS = 384;

// A passage of a memory is its name or title with what one claim says; a passage of a chunk is its text.
// A vector goes at once when that text goes or changes, or when the memory is withdrawn from readers.
// Everything else (new evidence, a new projection with the same words) leaves it alone: readers compare
// the text's digest and check who may see it.
const WATCHED_MEMORY_COLUMNS = ["call_policy", "visibility", "scope", "lifecycle_status"];

function changed(columns: string[]): string {
  const side = (row: "old" | "new") => columns.map((column) => `${row}.${column}`).join(", ");
  return `(${side("old")}) IS NOT (${side("new")})`;
}

function memoryTriggers(
  kind: "node" | "event",
  table: string,
  key: string,
  textColumns: string[],
): string {
  const watched = [...textColumns, ...WATCHED_MEMORY_COLUMNS];
  const dropChunks = `DELETE FROM retrieval_embeddings WHERE chunk_id IN (
      SELECT chunk_id FROM memory_evidence WHERE memory_kind = '${kind}' AND memory_id = old.${key}
    )`;
  const dropMemory = `DELETE FROM retrieval_embeddings
    WHERE memory_kind = '${kind}' AND memory_id = old.${key}`;
  return `
CREATE TRIGGER IF NOT EXISTS retrieval_${kind}_update AFTER UPDATE OF ${watched.join(", ")} ON ${table}
WHEN ${changed(watched)} BEGIN
  ${dropMemory};
END;
CREATE TRIGGER IF NOT EXISTS retrieval_${kind}_access AFTER UPDATE OF call_policy, visibility ON ${table}
WHEN ${changed(["call_policy", "visibility"])} BEGIN
  ${dropChunks};
END;
CREATE TRIGGER IF NOT EXISTS retrieval_${kind}_delete AFTER DELETE ON ${table} BEGIN
  ${dropMemory};
  ${dropChunks};
END;`;
}

/** A cache beside the versioned tables: every vector can be computed again. */
export const retrievalSchema = `
CREATE TABLE IF NOT EXISTS retrieval_embeddings (
  unit_key TEXT NOT NULL,
  part INTEGER NOT NULL CHECK (part >= 0),
  memory_kind TEXT NOT NULL CHECK (memory_kind IN ('node', 'event', 'chunk')),
  memory_id TEXT NOT NULL,
  contrib_id TEXT REFERENCES memory_contributions (contrib_id) ON DELETE CASCADE,
  chunk_id TEXT REFERENCES source_chunks (chunk_id) ON DELETE CASCADE,
  text_hash TEXT NOT NULL,
  model_revision TEXT NOT NULL,
  -- Float32, in the byte order of the machine.
  vector BLOB NOT NULL CHECK (length(vector) = ${RETRIEVAL_DIMENSIONS * 4}),
  PRIMARY KEY (unit_key, part)
) STRICT;
CREATE INDEX IF NOT EXISTS retrieval_target_idx ON retrieval_embeddings (memory_kind, memory_id);
CREATE INDEX IF NOT EXISTS retrieval_model_idx ON retrieval_embeddings (model_revision, unit_key, part);
CREATE INDEX IF NOT EXISTS retrieval_contrib_idx ON retrieval_embeddings (contrib_id);
CREATE INDEX IF NOT EXISTS retrieval_chunk_idx ON retrieval_embeddings (chunk_id);
${memoryTriggers("node", "graph_nodes", "node_id", ["name", "asset_class", "kind"])}
${memoryTriggers("event", "memory_events", "event_id", ["title"])}
CREATE TRIGGER IF NOT EXISTS retrieval_claim_update
AFTER UPDATE OF assertion_json, status, memory_id ON memory_contributions
WHEN ${changed(["assertion_json", "memory_id"])} OR new.status IN ('retracted', 'retired') BEGIN
  DELETE FROM retrieval_embeddings WHERE contrib_id = old.contrib_id;
END;
CREATE TRIGGER IF NOT EXISTS retrieval_chunk_update
AFTER UPDATE OF content, content_version ON source_chunks
WHEN ${changed(["content", "content_version"])} BEGIN
  DELETE FROM retrieval_embeddings WHERE chunk_id = old.chunk_id;
END;
CREATE TRIGGER IF NOT EXISTS retrieval_source_update AFTER UPDATE OF content_version ON sources
WHEN ${changed(["content_version"])} BEGIN
  DELETE FROM retrieval_embeddings
  WHERE chunk_id IN (SELECT chunk_id FROM source_chunks WHERE source_id = old.source_id);
END;
`;
