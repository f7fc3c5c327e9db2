/*
 * Tests the vector cache through its store: what replaces what, and which vectors it refuses or
 * ignores. The sample builder declares two dimensions whatever vector it gets, so a test makes an
 * invalid embedding just by passing another length.
 */
import { expect, test } from "vitest";
import type { CachedEmbedding } from "./embeddings.ts";
import { openTestDatabase, openTestStore } from "#test/samples/store";
import { SqliteEmbeddingStore } from "./embeddings.ts";

function embedding(cacheKey: string, contentId: string, vector = [0.5, -1]): CachedEmbedding {
  return {
    cacheKey,
    modelId: "model",
    modelRevision: "1",
    contentKind: "node",
    contentId,
    contentVersion: "1",
    policyVersion: "1",
    textHash: "hash",
    dimensions: 2,
    vector: Float32Array.from(vector),
    createdAt: "2026-01-01T00:00:00.000Z",
  };
}

test("a node has one vector, the latest", () => {
  const { embeddings } = openTestStore();
  embeddings.putMany([embedding("old", "node"), embedding("new", "node"), embedding("b", "other")]);
  // The first two share a content id, so writing the second deletes the first. A key asked for
  // twice gives one entry.
  expect([...embeddings.getMany(["old", "new", "b", "b"]).keys()].toSorted()).toEqual(["b", "new"]);
  embeddings.removeFor("node", "node");
  expect(embeddings.getMany(["new"]).size).toBe(0);
});

test("one bad vector stops the whole batch", () => {
  const { embeddings } = openTestStore();
  // The middle vector has one number instead of two. The first is already written by then and must
  // be rolled back.
  const batch = [embedding("a", "a"), embedding("b", "b", [1]), embedding("c", "c")];
  expect(() => embeddings.putMany(batch)).toThrow("invalid_embedding");
  expect(embeddings.getMany(["a", "b", "c"]).size).toBe(0);
});

test("a damaged vector counts as missing", () => {
  const db = openTestDatabase();
  const embeddings = new SqliteEmbeddingStore(db);
  embeddings.putMany([embedding("short", "a"), embedding("text", "b"), embedding("whole", "c")]);
  // Four bytes make one float, which contradicts the two dimensions; the two bytes below make none
  // and are read as an empty vector.
  db.exec("UPDATE semantic_embeddings SET vector = x'0000803f' WHERE cache_key = 'short'");
  db.exec("UPDATE semantic_embeddings SET vector = x'6e6f' WHERE cache_key = 'text'");
  expect([...embeddings.getMany(["short", "text", "whole"]).keys()]).toEqual(["whole"]);
});
