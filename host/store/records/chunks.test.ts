/*
 * Checks that the rows of chunks and their full-text index stay in step. Each test starts from a
 * source at content version 2, writes through the chunk store, and then compares what `get` or
 * `listBySource` reads with what a search finds. The two may differ only where a chunk was taken
 * out of search on purpose.
 */
import { expect, test } from "vitest";
import { sampleChunk, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { tokenizeQuery } from "../search/tokenizer.ts";

function storeWithSource() {
  const store = openTestStore();
  store.sources.insert(sampleSource({ sourceId: "s", contentVersion: 2 }));
  const found = (query: string) =>
    store.search.chunks(tokenizeQuery(query), { limit: 10 }).items.map((hit) => hit.id);
  return { store, found };
}

test("a chunk is found by its whole words and by pairs of Chinese characters", () => {
  const { store, found } = storeWithSource();
  const chunk = sampleChunk({
    sourceId: "s",
    content: "用 SQLite 存大数据",
    anchor: { key: "turn:1", path: ["a"] },
    keywords: ["k"],
  });
  store.chunks.insertMany([chunk]);
  expect(store.chunks.get(chunk.chunkId)).toEqual(chunk);
  expect(found("数据")).toEqual([chunk.chunkId]);
  expect(found("sqlite")).toEqual([chunk.chunkId]);
  // The index holds whole words, so the beginning of "sqlite" is no match.
  expect(found("sql")).toEqual([]);
});

test("a chunk written again keeps its creation time and is found by its new text only", () => {
  const { store, found } = storeWithSource();
  const chunk = sampleChunk({ chunkId: "c", sourceId: "s", content: "alpha" });
  store.chunks.insertMany([chunk]);
  store.chunks.insertMany([{ ...chunk, content: "beta", createdAt: "later" }]);
  // The new text is there, but "later" is not: overwriting leaves `createdAt` as first written.
  expect(store.chunks.get("c")).toEqual({ ...chunk, content: "beta" });
  expect([found("alpha"), found("beta")]).toEqual([[], ["c"]]);
  store.chunks.rewriteContent("c", "gamma");
  expect([found("beta"), found("gamma")]).toEqual([[], ["c"]]);
  store.chunks.dropFts("c");
  expect(found("gamma")).toEqual([]);
  // A rewrite indexes the new text only if the chunk is still in the index, so this one changes
  // the row alone.
  store.chunks.rewriteContent("c", "delta");
  expect(found("delta")).toEqual([]);
  expect(store.chunks.get("c")!.content).toBe("delta");
});

test("one refused chunk refuses the whole list", () => {
  const { store, found } = storeWithSource();
  const first = sampleChunk({ sourceId: "s", content: "alpha" });
  const samePlace = sampleChunk({ sourceId: "s" });
  // A chunk with a known id would be overwritten, so the refusal comes from another unique rule.
  // The transaction then takes back the first chunk, with its index entry.
  expect(() => store.chunks.insertMany([first, samePlace])).toThrow("UNIQUE");
  expect(store.chunks.get(first.chunkId)).toBeNull();
  expect(found("alpha")).toEqual([]);
});

test("chunks are paged by their place in one content version, and deleted by it", () => {
  const { store, found } = storeWithSource();
  const chunks = [1, 2].flatMap((contentVersion) =>
    Array.from({ length: 60 }, (_, ordinal) =>
      sampleChunk({ sourceId: "s", contentVersion, ordinal, content: `version${contentVersion}` }),
    ),
  );
  // Inserted backwards, so that the order of the rows cannot pass for the order by ordinal.
  store.chunks.insertMany(chunks.toReversed());
  const ordinals = (page?: Parameters<typeof store.chunks.listBySource>[1]) =>
    store.chunks.listBySource("s", page).map((chunk) => chunk.ordinal);

  expect(store.chunks.listBySource("s").every((chunk) => chunk.contentVersion === 2)).toBe(true);
  expect(ordinals({ contentVersion: 1 })).toHaveLength(60);
  // A page without a limit holds 50 chunks, here the ordinals 6 to 55 of 0 to 59.
  expect(ordinals({ after: 5 })).toEqual(Array.from({ length: 50 }, (_, at) => at + 6));
  expect(ordinals({ limit: 2 })).toEqual([0, 1]);

  expect(store.chunks.deleteBySource("s", 1)).toBe(60);
  expect(found("version1")).toEqual([]);
  // All 60 chunks of version 2 still match; `found` asks for 10 hits at most.
  expect(found("version2")).toHaveLength(10);
  expect(store.chunks.currentVersion("missing")).toBe(1);
});
