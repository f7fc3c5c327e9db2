/*
 * Checks the export as a client receives it: which memories and records it holds, in what order
 * and layout, and what happens when the library changes or fails meanwhile. Rows are written
 * straight into the "local" store of a freshly served library, then fetched over HTTP with the
 * token in the query. `bundle` reads a whole export and checks its layout on the way, while the
 * last two tests handle the raw answer because they step in before its body has been read.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ExportBundle } from "#api";
import {
  getStoreProvider,
  type MemoryEventRecord,
  type NodeRecord,
  type SqliteStoreImpl,
} from "#store";
import { sampleEvent, sampleNode, sampleSource } from "#test/samples/records";
import { serveLibrary } from "#test/served-library";

let library: Awaited<ReturnType<typeof serveLibrary>>;
let store: SqliteStoreImpl;

beforeEach(async () => {
  library = await serveLibrary();
  store = getStoreProvider().open("local");
});
afterEach(() => library[Symbol.asyncDispose]());

const read = (scopes: string) =>
  library.fetch(`/api/export?token=${library.server.token}&scopes=${scopes}`);

/** The window saves the answer as it comes, so every answer must be laid out as the file is. */
async function bundle(scopes: string): Promise<ExportBundle> {
  const text = await (await read(scopes)).text();
  const parsed = JSON.parse(text) as ExportBundle;
  // Parsing the text and writing it again with an indent of 2 must give the same text, so a wrong
  // comma, space or line break between two pieces shows up here.
  expect(text).toBe(`${JSON.stringify(parsed, null, 2)}\n`);
  return parsed;
}

const addNode = (fields: Partial<NodeRecord>) => store.graph.writeNode(sampleNode(fields), "");
const addEvent = (fields: Partial<MemoryEventRecord>) =>
  store.memory.writeEvent(sampleEvent(fields), "");

test("what is asked for is exported, in the order of ids and without what is hidden or forgotten", async () => {
  addNode({ nodeId: "p", name: "Li Lei" });
  // Of these five claims, "k1" and "k2" are exported. A candidate counts, while hidden, superseded
  // and restricted claims are left out. "k2" is written first so that the order of writing can't
  // pass for the order of ids.
  addNode({ nodeId: "k2", assetClass: "knowledge", kind: "claim" });
  addNode({ nodeId: "k1", assetClass: "knowledge", kind: "claim", lifecycleStatus: "candidate" });
  addNode({ nodeId: "k0", assetClass: "knowledge", kind: "claim", visibility: "hidden" });
  addNode({ nodeId: "old", assetClass: "knowledge", kind: "claim", lifecycleStatus: "superseded" });
  addNode({ nodeId: "k3", assetClass: "knowledge", kind: "claim", callPolicy: "restricted" });
  addNode({ nodeId: "q", name: "Han Mei", callPolicy: "restricted" });
  // Unlike a superseded claim, a superseded event is still exported. Of its participants, the
  // restricted "q" is dropped, while "gone", which has no node, stays as a bare id.
  addEvent({
    eventId: "e",
    participants: ["p", "q", "gone"],
    ownerId: "p",
    lifecycleStatus: "superseded",
  });
  addEvent({ eventId: "hidden", visibility: "hidden", callPolicy: "restricted" });
  addEvent({ eventId: "forgotten", callPolicy: "restricted" });
  // The ids run from "s1000" to "s1449". Being equally long, they sort as text in the same order
  // as by number, and they are inserted backwards.
  const records = Array.from({ length: 450 }, (_, n) => sampleSource({ sourceId: `s${1000 + n}` }));
  for (const source of records.toReversed()) store.sources.insert(source);

  // A scope named twice is exported once, and the order of the keys doesn't follow the order of
  // the request.
  const some = await bundle("source,memory,source");
  expect(Object.keys(some)).toEqual(["exportedAt", "memories", "sources"]);
  expect(some.memories).toMatchObject([{ eventId: "e", relatedNodes: ["Li Lei", "gone"] }]);
  expect(some.sources!.map(({ sourceId }) => sourceId)).toEqual(
    records.map(({ sourceId }) => sourceId),
  );

  const rest = await bundle("cognition,knowledge");
  expect(rest.knowledge!.map(({ nodeId }) => nodeId)).toEqual(["k1", "k2"]);
  expect(rest.cognition).toEqual([]);
  const counts = await library.fetch(`/api/export/counts?token=${library.server.token}`);
  expect(await counts.json()).toEqual({ memory: 1, knowledge: 2, cognition: 0 });
  // An empty list, an empty item within a list and an unknown scope are refused as a whole.
  for (const scopes of ["", "memory,,source", "entity"])
    expect((await read(scopes)).status).toBe(400);
});

test("an export shows the library as it was when it began", async () => {
  store.transaction(() => {
    for (let n = 0; n < 2000; n++) store.sources.insert(sampleSource({ sourceId: `s${n}` }));
  });
  const answer = await read("source");
  // Inserted after the answer has begun but before its body is read, so "z" must be missing from
  // the 2000 records below.
  store.sources.insert(sampleSource({ sourceId: "z" }));
  const { sources } = (await answer.json()) as ExportBundle;
  expect(sources).toHaveLength(2000);
});

test("an export that fails half-way doesn't arrive as if it were whole", async () => {
  store.transaction(() => {
    for (let n = 0; n < 2000; n++) store.sources.insert(sampleSource({ sourceId: `s${n}` }));
  });
  const stringify = JSON.stringify;
  // Makes the export fail when it reaches record "s999", about half-way. `using` takes the spy
  // away at the end of the test.
  using _ = vi.spyOn(JSON, "stringify").mockImplementation((...args) => {
    const text = stringify(...args);
    if (text.includes('"s999"')) throw new Error("A damaged row");
    return text;
  });
  const answer = await read("source");
  // The status has been sent before the failure and can't be changed any more, so the broken body
  // is what tells the client.
  expect(answer.status).toBe(200);
  await expect(answer.blob()).rejects.toThrow("terminated");
});
