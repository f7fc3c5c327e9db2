import { expect, test } from "vitest";
import type { RetrievalKind } from "./retrieval.ts";
import {
  sampleChunk,
  sampleContribution,
  sampleEvent,
  sampleEvidence,
  sampleNode,
  sampleSource,
} from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import type { SqliteStoreImpl } from "../store.ts";

const REVISION = "model:1";

function vector(first: number, length = 384): number[] {
  return Array.from({ length }, (_, n) => (n === 0 ? first : 0));
}

function put(
  { retrieval }: SqliteStoreImpl,
  kind: RetrievalKind,
  memoryId: string,
  vectors = [vector(1)],
): void {
  retrieval.replace(
    {
      unitKey: `${kind} ${memoryId}`,
      kind,
      memoryId,
      contribId: kind === "chunk" ? null : `claim of ${memoryId}`,
      chunkId: kind === "chunk" ? memoryId : null,
      textHash: "hash",
      modelRevision: REVISION,
    },
    vectors,
  );
}

/** A node and an event that each quote a chunk of their own; every passage has its vector. */
function indexedLibrary(): SqliteStoreImpl {
  const store = openTestStore();
  store.sources.insert(sampleSource({ sourceId: "source" }));
  store.chunks.insertMany(
    ["by node", "by event", "unquoted"].map((chunkId, ordinal) =>
      sampleChunk({ chunkId, ordinal, sourceId: "source", content: chunkId }),
    ),
  );
  store.graph.writeNode(sampleNode({ nodeId: "node" }), "");
  store.memory.writeEvent(sampleEvent({ eventId: "event" }), "");
  for (const memoryKind of ["node", "event"] as const) {
    const contribId = `claim of ${memoryKind}`;
    const about = { memoryKind, memoryId: memoryKind, contribId };
    store.contributions.insert(sampleContribution(about));
    store.evidence.insertMany([sampleEvidence({ ...about, chunkId: `by ${memoryKind}` })]);
    put(store, memoryKind, memoryKind);
  }
  for (const chunkId of ["by node", "by event", "unquoted"]) put(store, "chunk", chunkId);
  return store;
}

const changes: [string, (store: SqliteStoreImpl) => void, dropped: string[]][] = [
  ["a contact", (s) => s.graph.touch(["node"], "2026-05-01T00:00:00.000Z"), []],
  [
    "a new projection with the same words",
    (s) => s.graph.writeNode(sampleNode({ nodeId: "node", revision: 9 }), ""),
    [],
  ],
  ["a title of the record", (s) => s.sources.update("source", { userTitle: "Notes" }), []],
  ["a summary of a chunk", (s) => s.chunks.insertMany([s.chunks.get("unquoted")!]), []],
  [
    "a finished run",
    (s) => s.contributions.setStatus(["claim of node"], "active", "2026-05-01T00:00:00.000Z"),
    [],
  ],
  [
    "a new name",
    (s) => s.graph.writeNode(sampleNode({ nodeId: "node", name: "Postgres" }), ""),
    ["node"],
  ],
  [
    "a new title",
    (s) => s.memory.writeEvent(sampleEvent({ eventId: "event", title: "Moved on" }), ""),
    ["event"],
  ],
  [
    "a hidden node",
    (s) => s.graph.patchNode("node", { visibility: "hidden" }),
    ["by node", "node"],
  ],
  [
    "a restricted event",
    (s) => s.memory.patchEvent("event", { callPolicy: "restricted" }),
    ["by event", "event"],
  ],
  ["a deleted node", (s) => s.graph.deleteNode("node"), ["by node", "node"]],
  [
    "another claim",
    (s) =>
      s.contributions.updateAssertion(
        "claim of node",
        { description: "new", evidenceIds: [] },
        "2026-05-01T00:00:00.000Z",
      ),
    ["node"],
  ],
  [
    "a retracted claim",
    (s) => s.contributions.setStatus(["claim of event"], "retracted", "2026-05-01T00:00:00.000Z"),
    ["event"],
  ],
  ["redacted text", (s) => s.chunks.rewriteContent("unquoted", "■■■"), ["unquoted"]],
  [
    "a new text of the record",
    (s) => s.sources.update("source", { contentVersion: 2 }),
    ["by event", "by node", "unquoted"],
  ],
];

test.each(changes)("%s drops just the vectors that no longer hold", (_, change, dropped) => {
  const store = indexedLibrary();
  const indexed = () => store.retrieval.page(REVISION).map((row) => row.memoryId);
  const before = indexed();
  change(store);
  const after = indexed();
  expect(before.filter((id) => !after.includes(id)).toSorted()).toEqual(dropped);
});

test("a passage has exactly the vectors it was last given, and only sound ones", () => {
  const store = indexedLibrary();
  put(store, "chunk", "unquoted", [vector(1), vector(2), vector(3)]);
  put(store, "chunk", "unquoted", [vector(0.5), vector(-2)]);
  for (const bad of [[], [vector(0)], [vector(1, 383)], [vector(1), vector(Number.NaN)]]) {
    expect(() => put(store, "chunk", "unquoted", bad)).toThrow("invalid_retrieval_embedding");
  }
  const first = { unitKey: "chunk unquoted", part: 0 };
  const [second, next] = store.retrieval.page(REVISION, first, 2);
  expect([second!.part, second!.vector[0], second!.vector.length]).toEqual([1, -2, 384]);
  expect(next!.unitKey).toBe("event event");
  expect(store.retrieval.page("model:2")).toEqual([]);
  expect(store.retrieval.state("chunk unquoted")).toEqual({
    textHash: "hash",
    modelRevision: REVISION,
  });
  store.retrieval.prune("chunk", "unquoted", ["another passage"]);
  expect(store.retrieval.state("chunk unquoted")).toBeNull();
});

test("only the current text of a record is to be indexed", () => {
  const store = indexedLibrary();
  const { retrieval } = store;
  expect(retrieval.targets("chunk", "", 2)).toEqual(["by event", "by node"]);
  expect(retrieval.targets("chunk", "by node")).toEqual(["unquoted"]);
  store.graph.patchNode("node", { callPolicy: "restricted" });
  const change = { nodeIds: ["node"], eventIds: ["event"], sourceIds: [] };
  expect(retrieval.chunksWithoutVectors(change, REVISION)).toEqual(["by node"]);

  store.sources.update("source", { contentVersion: 2 });
  store.chunks.insertMany([
    sampleChunk({ chunkId: "new text", sourceId: "source", contentVersion: 2 }),
  ]);
  expect(retrieval.targets("chunk")).toEqual(["new text"]);
  const sources = { nodeIds: [], eventIds: [], sourceIds: ["source"] };
  expect(retrieval.chunksWithoutVectors(sources, REVISION)).toEqual(["new text"]);
});
