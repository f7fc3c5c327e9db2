import type { SqliteStoreImpl } from "#store";
import { sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { beforeEach, expect, test } from "vitest";
import { createSource, loadChunks, persistChunks, persistLongText } from "../index.ts";

let store: SqliteStoreImpl;
beforeEach(() => {
  store = openTestStore();
});

const add = (meta: Partial<Parameters<typeof createSource>[1]> = {}) =>
  createSource(store, { kind: "file", filename: "a.md", ...meta });

/** Active evidence of an entity that quotes one chunk. */
function quote(sourceId: string, chunkId: string): void {
  const node = sampleNode({ name: "Ada" });
  store.graph.writeNode(node, "");
  const evidence = {
    evidenceId: "ev_1",
    kind: "quote",
    memoryKind: "node",
    memoryId: node.nodeId,
    contribId: "contrib_1",
    memoryRevision: 1,
    sourceId,
    contentVersion: 1,
    chunkId,
    span: null,
    quote: "bravo",
    matchStatus: "matched",
    speakerRole: "author",
    snapshotId: null,
    status: "active",
    createdAt: node.createdAt,
  } as const;
  store.evidence.insertMany([evidence]);
}

test("the same content under the same name is one record that came twice", () => {
  const id = add({ contentHash: "h" });
  expect(add({ contentHash: "h" })).toBe(id);
  store.sources.update(id, { pipelineStats: { extractedAt: "2026-01-01" } });
  expect(add({ contentHash: "h" })).toBe(id);
  expect(add({ contentHash: "h", filename: "b.md" })).not.toBe(id);
  expect(
    store.sources
      .listCaptures(id)
      .map((capture) => capture.note)
      .toSorted(),
  ).toEqual(["重传:上次未完成,重新整理", "重复上传:已收录过"]);
});

test("a stored text is the text that came, with its place and its neighbours", () => {
  const id = add();
  const text = `# A\n\n${"😀".repeat(3000)}\n\n\0Bundes\xADgerichts\xAD\nhof`;
  const chunks = persistChunks(store, id, "upload_1", text);
  expect(chunks.map((chunk) => chunk.content).join("")).toBe(text.replace(/\0|\xAD\n?/g, ""));
  expect(chunks.at(-1)?.end).toBe(text.length);
  expect(loadChunks(store, id)).toEqual(chunks);
  expect(store.sources.get(id)?.chunkCount).toBe(chunks.length);
  const anchors = store.chunks.listBySource(id).map((chunk) => chunk.anchor);
  expect(anchors.map((anchor) => anchor.key)).toEqual(chunks.map((_, i) => `para:A#${i}`));
  expect(anchors[1]).toMatchObject({ prev: chunks[0]?.chunkId, next: chunks[2]?.chunkId });
});

test("replacing a text keeps exactly those old chunks that evidence quotes", () => {
  const id = add();
  const paragraphs = ["alpha", "bravo", "charlie"].map((word) => `${word} `.repeat(200));
  const old = persistChunks(store, id, "u", paragraphs.join("\n\n"));
  expect(old).toHaveLength(3);
  quote(id, old[1]!.chunkId);

  persistChunks(store, id, "u", "delta", { mode: "replace" });

  expect(loadChunks(store, id).map((chunk) => chunk.content)).toEqual(["delta"]);
  expect(loadChunks(store, id, 1)).toEqual([old[1]]);
  expect(store.search.chunks(["bravo"], { limit: 9 }).items).toEqual([]);
  expect(store.search.chunks(["delta"], { limit: 9 }).items).toHaveLength(1);
  expect(store.evidence.entityNamesBefore(id, 1, 2)).toEqual(["Ada"]);
  expect(store.evidence.entityNamesBefore(id, 1, 1)).toEqual([]);
});

test("a conversation grows by turns that know their item and their speaker", () => {
  const id = add({ kind: "conversation", docFormat: "conversation_md" });
  persistChunks(store, id, "u", "会话「x」\n\n我: hi\n\nClaude: hello", { turnIds: ["i1", "i2"] });
  const long = `\n\n我： ${"a".repeat(5000)}\n\nAlice: x\n\nAlice: y`;
  persistChunks(store, id, "u", long, { turnIds: ["i3", "i4", "i5"] });

  const rows = store.chunks
    .listBySource(id)
    .map((chunk) => [chunk.ordinal, chunk.speakerRole, chunk.anchor.speaker, chunk.anchor.key]);
  expect(rows).toEqual([
    [0, "unknown", undefined, "ord:v1:0"],
    [1, "user", "我", "turn:i1"],
    [2, "assistant", "Claude", "turn:i2"],
    ...[3, 4, 5, 6, 7].map((ordinal) => [ordinal, "user", "我", "turn:i3"]),
    [8, "other_person", "Alice", "turn:i4"],
    [9, "other_person", "Alice", "turn:i5"],
  ]);
});

test("a long text is stored portion by portion, unless its record changes meanwhile", async () => {
  const id = add({ filename: "a.txt" });
  const text = "😀 line\n\n".repeat(20_000);
  const whole = persistChunks(store, id, "u", text);
  const chunks = await persistLongText(store, id, "u", text, { mode: "replace" });
  expect(chunks.map((chunk) => chunk.content)).toEqual(whole.map((chunk) => chunk.content));
  expect(loadChunks(store, id)).toEqual(chunks);
  const anchors = store.chunks.listBySource(id).map((chunk) => chunk.anchor);
  expect(anchors.slice(1).map((anchor) => anchor.prev)).toEqual(
    chunks.slice(0, -1).map((c) => c.chunkId),
  );
  expect(anchors.map((anchor) => anchor.next)).toEqual([
    ...chunks.slice(1).map((c) => c.chunkId),
    null,
  ]);

  const cutOff = persistLongText(store, id, "u", text, { mode: "replace" });
  persistChunks(store, id, "u", "newer", { mode: "replace" });
  await expect(cutOff).rejects.toThrow(id);
  expect(loadChunks(store, id).map((chunk) => chunk.content)).toEqual(["newer"]);
});

test("a blank text changes nothing, and a missing record is an error", () => {
  const id = add();
  persistChunks(store, id, "u", "text");
  expect(persistChunks(store, id, "u", " \n", { mode: "replace" })).toEqual([]);
  expect(store.sources.get(id)?.contentVersion).toBe(1);
  expect(() => persistChunks(store, "nobody", "u", "text")).toThrow("nobody");
});
