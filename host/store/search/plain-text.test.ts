/*
 * Tests the search through the texts themselves, its order, its limit and its deadline.
 */
import { expect, test } from "vitest";
import { sampleChunk } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

test("a lone character is looked for in the newest texts first, as long as there is time", () => {
  const store = openTestStore();
  // Insertion order gives the age, so the last text is the newest; the second lacks the character.
  const chunks = ["茶", "水", "喝茶", "茶叶"].map((content) => sampleChunk({ content }));
  store.chunks.insertMany(chunks);
  const find = (options: { limit?: number; end?: number }) => {
    const { items, isOutOfTime } = store.search.plain("chunk", "茶", { end: Infinity, ...options });
    const found = items.map(({ id }) => chunks.find(({ chunkId }) => chunkId === id)?.content);
    return [found, isOutOfTime];
  };
  expect(find({})).toEqual([["茶叶", "喝茶", "茶"], false]);
  expect(find({ limit: 2 })).toEqual([["茶叶", "喝茶"], false]);
  // The deadline has passed before the first portion, so no text is read.
  expect(find({ end: 0 })).toEqual([[], true]);
});
