/*
 * Drives the memory, growth, source and ingest routes against a freshly served library and checks
 * both the answers and what the store holds afterwards. Requests go through `library.ask`, while
 * `store` is the same local library opened directly, used to set up data and to look at the
 * outcome. What one side writes the other sees, so tests note a revision first and compare it
 * after the request. The scripted engine is in place before the library is served; tests about
 * interrupted reading swap it on the way.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { growthRoutes, ingestRoutes, memoryRoutes, sourceRoutes } from "#api";
import { setEngineResolver } from "#engine";
import { onLibraryRebuilt } from "#memory";
import { createRun, type NewRun } from "#publishing";
import { emptyChanged, getStoreProvider, nowIso, type SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { scriptedEngine, stalledEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";

const { attitude, cancelRun, changes, decideMerge, merges, operate, recoverRun } = memoryRoutes;
let library: Awaited<ReturnType<typeof serveLibrary>>;
let store: SqliteStoreImpl;

beforeEach(async () => {
  useEngine(scriptedEngine());
  library = await serveLibrary();
  store = getStoreProvider().open("local");
});
// The engine resolver is set outside the library and would outlive it, so it is reset here as
// well.
afterEach(async () => {
  setEngineResolver(null);
  await library[Symbol.asyncDispose]();
});

/**
 * The claim most tests start from. The reclassify test also expects its name back as the title of
 * the event.
 */
const TEA = { name: "绿茶", assetClass: "knowledge", kind: "claim" } as const;
/**
 * Answers in the shape of the route's parameters, so a test can pass the value on as `params` and
 * still read `params.id` for the store.
 */
const node = () => ({ kind: "node", id: remember(store, TEA).memoryId });
const event = () => ({
  kind: "event",
  id: remember(store, { title: "搬家" }, { memoryKind: "event" }).memoryId,
});
/**
 * Meant for toMatchObject: it pins the status and the code, and leaves the wording of the message
 * free to change.
 */
const refused = (status: number, code: string) => ({ status, body: { code } });

/**
 * Pastes one document. As one item is sent, the first accepted entry is its record; the job's id
 * is what `library.jobEnd` waits for.
 */
async function feed(content: string) {
  const items = [{ mediaType: "document", ingestVia: "paste", content } as const];
  const { jobId, accepted } = (await library.ask(ingestRoutes.ingest, { body: { items } })).body;
  return { jobId, sourceId: accepted[0]!.sourceId };
}

test("a correction is applied, and the change feed lists exactly that change", async () => {
  const params = node();
  // Read after the node is stored, so the node's own creation lies before it. With a current
  // revision of 1, the correction has to answer 2, and the feed since 1 has to list 2 alone.
  const since = store.changes.currentRevision();
  const body = { operation: "correct", patch: { name: "龙井" } } as const;
  expect((await library.ask(operate, { params, body })).body).toMatchObject({
    applied: true,
    revision: since + 1,
  });
  expect(store.graph.nameOf(params.id)).toBe("龙井");
  expect((await library.ask(changes, { query: { since } })).body).toMatchObject({
    items: [{ revision: since + 1, changed: { nodeIds: [params.id] } }],
    gap: false,
  });
});

test("the change feed tells a gap when it no longer reaches back", async () => {
  // Each bump raises the revision without touching a memory. The numbers below count on a new
  // library starting at revision 0, which leaves it at 600.
  for (let write = 0; write < 600; write++) store.changes.bump(emptyChanged(), "test", nowIso());
  const seen = [];
  // From 99 on there are 501 changes to tell, but 500 come back, hence the gap. From 100 on there
  // are exactly 500 and nothing is lost. 600 is the present, and 700 lies ahead of the library;
  // both give an empty list without a gap.
  for (const since of [99, 100, 600, 700]) {
    const { items, gap } = (await library.ask(changes, { query: { since } })).body;
    seen.push([items.length, gap]);
  }
  expect(seen).toEqual([
    [500, true],
    [500, false],
    [0, false],
    [0, false],
  ]);
});

test("an operation that doesn't fit its memory is refused and changes nothing", async () => {
  const [aNode, anEvent] = [node(), event()];
  // Taken once both memories are stored, so the comparison at the end covers the refused
  // operations and nothing else.
  const revision = store.changes.currentRevision();
  // The second case is refused for its operation, before the event is looked up. The third uses
  // the one operation events know, so it gets as far as the missing id. The fourth shows that a
  // kind other than "event" is looked up among the nodes.
  const cases = [
    [aNode, "reclassify", { status: 400, body: { error: expect.stringContaining("subtype") } }],
    [anEvent, "correct", refused(409, "event_operation_unsupported")],
    [{ kind: "event", id: "gone" }, "restrict", refused(404, "not_found")],
    [{ kind: "edge", id: "gone" }, "correct", refused(404, "not_found")],
  ] as const;
  for (const [params, operation, answer] of cases) {
    // One patch serves every case. Its kind matters to the first alone, as the others are turned
    // down before the patch is used.
    const body = { operation, patch: { kind: "person" } };
    expect(await library.ask(operate, { params, body })).toMatchObject(answer);
  }
  expect(store.changes.currentRevision()).toBe(revision);
});

test("an event is forgotten, restored and disputed", async () => {
  const params = event();
  // An empty patch means "restricted". The same operation with the policy "normal" takes it back,
  // so forgetting and restoring share one route.
  await library.ask(operate, { params, body: { operation: "restrict", patch: {} } });
  expect(store.memory.get(params.id)!.callPolicy).toBe("restricted");
  const patch = { callPolicy: "normal" } as const;
  await library.ask(operate, { params, body: { operation: "restrict", patch } });
  const body = { status: "disputed" } as const;
  await library.ask(memoryRoutes.verify, { params, body });
  expect(store.memory.get(params.id)).toMatchObject({ ...patch, lifecycleStatus: "disputed" });
  // The id exists, but as an event. Asked for as a node it must not be found.
  const gone = { kind: "node", id: params.id };
  expect((await library.ask(memoryRoutes.verify, { params: gone, body })).status).toBe(404);
});

test("an attitude that is stated twice is recorded once", async () => {
  const [params, body] = [node(), { stance: "opposed" } as const];
  const first = (await library.ask(attitude, { params, body })).body;
  expect(store.graph.getEdge(first.edgeId!)).toMatchObject({ toNodeId: params.id });
  // The whole answer is compared, its revision included, so the second statement must not have
  // written anything.
  expect((await library.ask(attitude, { params, body })).body).toEqual(first);
  // An event can be judged too, but no edge of the graph comes of it, and the answer says so with
  // null.
  expect((await library.ask(attitude, { params: event(), body })).body.edgeId).toBeNull();
  const gone = { kind: "node", id: "gone" };
  expect((await library.ask(attitude, { params: gone, body })).status).toBe(404);
});

test("a quote is corrected once, and only to words of its record", async () => {
  const { evidenceId, memoryId } = remember(store, TEA, { content: "绿茶 要用八十度的水。" });
  const correct = (quote: string) =>
    library.ask(growthRoutes.correctEvidence, { params: { evidenceId }, body: { quote } });
  // These words don't occur in the record, so they can't be its quote.
  expect(await correct("九十度")).toMatchObject(refused(400, "bad_request"));
  // The spaces around the words aren't in the record either. The quote is accepted because it is
  // trimmed first, and it is stored without them.
  expect((await correct(" 八十度 ")).body).toEqual({
    ok: true,
    revision: store.changes.currentRevision(),
  });
  expect(store.evidence.listByMemory("node", memoryId, ["active"])).toMatchObject([
    { quote: "八十度" },
  ]);
  // The correction left one active quote, but not under the old id: even the right words are
  // refused for it now.
  expect(await correct("八十度")).toMatchObject(refused(404, "not_found"));
});

/**
 * Takes any kind, so that the test can also ask for one that the route must refuse.
 */
const reclassify = (params: { kind: string; id: string }) =>
  library.ask(growthRoutes.reclassify, { params, body: { targetClass: "event" } });

test("a node becomes an event, unless it is hidden or no memory at all", async () => {
  const { kind, id } = (await reclassify(node())).body;
  // The answer names the event, not the node it came from, and the node's name has become its
  // title.
  expect([kind, store.memory.titleOf(id)]).toEqual(["event", "绿茶"]);
  const hidden = node();
  store.graph.patchNode(hidden.id, { visibility: "hidden" });
  expect(await reclassify(hidden)).toMatchObject(refused(404, "not_found"));
  // The id is a real one, yet the kind decides first. Unlike the operate route, which treats an
  // edge as a node and answers 404, this one calls the request itself wrong.
  expect(await reclassify({ kind: "edge", id })).toMatchObject(refused(400, "bad_request"));
});

/** Two spellings of one person, from three records. The ids say nothing about their age. */
function twoSpellings([olderId, newerId]: readonly [string, string]) {
  const person = (name: string, memoryId: string, sourceId: string) =>
    remember(
      store,
      { name, assetClass: "entity", kind: "person" },
      { memoryId, source: { sourceId } },
    );
  // Storing the same memory id from two sources gives one node with two sources, which the merge
  // queue has to count as 2.
  person("张三", olderId, "first");
  person("张三", olderId, "second");
  person("张三丰", newerId, "third");
  // Both nodes were stored just now. Moving one years back makes the difference in age certain.
  store.graph.patchNode(olderId, { createdAt: "2020-01-01T00:00:00.000Z" });
  // The newer node is put first, so a merge that simply kept `a` would fail the test.
  store.merges.propose({
    candidateId: "pair",
    aId: newerId,
    bId: olderId,
    kind: "person",
    reason: "similar_name",
    status: "pending",
    createdAt: nowIso(),
    decidedAt: null,
  });
}

// Both orders of the ids are tried: a choice by id would pass one of them and fail the other.
test.each([
  ["node_1", "node_2"],
  ["node_2", "node_1"],
] as const)("of two spellings the older one stays (%s before %s)", async (olderId, newerId) => {
  twoSpellings([olderId, newerId]);
  expect((await library.ask(merges)).body.items).toMatchObject([
    { a: { nodeId: newerId, sourceCount: 1 }, b: { nodeId: olderId, sourceCount: 2 } },
  ]);
  // No `keepId` is sent, so the server has to choose the node that stays.
  const question = { params: { candidateId: "pair" }, body: { decision: "confirmed" } } as const;
  const { keptId, revision } = (await library.ask(decideMerge, question)).body;
  expect(keptId).toBe(olderId);
  // Deciding again is no error, but it keeps nothing and leaves the revision where it was.
  expect((await library.ask(decideMerge, question)).body).toEqual({ keptId: null, revision });
  expect((await library.ask(merges)).body.items).toEqual([]);
});

test("a deleted node takes its waiting pairs with it", async () => {
  twoSpellings(["node_1", "node_2"]);
  // "third" is the one source behind the newer node, so deleting it exclusively takes the node
  // along, and its pair can't be decided any more.
  await library.ask(sourceRoutes.delete, { body: { sourceIds: ["third"], mode: "exclusive" } });
  expect(store.merges.listPending()).toEqual([]);
});

test("a run is cancelled in the middle of a call, and resumed", async () => {
  const { engine, calls } = stalledEngine();
  useEngine(engine);
  const { sourceId, ...job } = await feed("绿茶 好喝。");
  // Waits until the engine has really been asked. Before that, the refusals and the abort below
  // would not be about a call in progress.
  await expect.poll(() => calls).toHaveLength(1);
  const params = { runId: store.runs.latestRun(sourceId)!.runId };
  expect(await library.ask(recoverRun, { params })).toMatchObject(
    refused(409, "run_not_recoverable"),
  );
  expect(await library.ask(memoryRoutes.rebuild, { body: { confirm: "重建" } })).toMatchObject(
    refused(409, "extraction_active"),
  );
  expect((await library.ask(cancelRun, { params })).body.run.status).toBe("cancelled");
  // Changing the run's status isn't enough: the call that the engine is still holding must be
  // aborted too.
  expect(calls[0]!.aborted).toBe(true);
  // The old job has to be over before the engine is exchanged and the run is taken up again.
  await library.jobEnd(job);

  useEngine(scriptedEngine());
  const resumed = (await library.ask(recoverRun, { params })).body;
  // The same run goes on as its second attempt; no new run takes its place.
  expect(resumed.run.attempt).toBe(2);
  expect((await library.jobEnd(resumed)).stage).toBe("done");
  expect((await library.ask(memoryRoutes.runs, { params: { sourceId } })).body.items).toMatchObject(
    [{ status: "done", windows: { done: 1, total: 1 }, engine: { model: "test/scripted" } }],
  );
  expect(await library.ask(cancelRun, { params })).toMatchObject(refused(409, "run_already_done"));
});

/**
 * A function, because `store` doesn't exist until beforeEach has run.
 */
const newRun = (): NewRun => ({
  sourceId: remember(store, TEA).sourceId,
  contentVersion: 1,
  kind: "full",
  coverage: { anchors: [] },
  params: {},
});

test("a record tells how it was last read, also when the clock was set back before that", async () => {
  const run = newRun();
  createRun(store, { ...run, initialStatus: "failed" });
  // The second run is created with a time one hour before the first. Sorted by time, the failed
  // run would look like the latest and the answer would be "failed". Just Date is faked, so the
  // timers that requests may need go on running.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  // Registered at once, so the real clock also comes back when an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  createRun(store, run);
  const body = { sourceIds: [run.sourceId] };
  const { items } = (await library.ask(sourceRoutes.status, { body })).body;
  expect(items).toMatchObject([{ extractStatus: "queued" }]);
});

test("a run is not resumed beside another run of its record", async () => {
  const run = newRun();
  const { runId } = createRun(store, { ...run, initialStatus: "failed" });
  // The failed run could be resumed on its own. This second, queued run of the same record is what
  // stands in the way, and the code of the refusal tells the two reasons apart.
  createRun(store, run);
  expect(await library.ask(recoverRun, { params: { runId } })).toMatchObject(
    refused(409, "source_extracting"),
  );
});

test("a library of another version is set aside untouched, and the new one takes records", async () => {
  const { libraryId } = store;
  store.meta.set("schema_version", "2");
  // Releasing the store makes the next request open the file anew and meet the changed version.
  // The bytes are read after that and compared with the backup later.
  getStoreProvider().release("local");
  const old = readFileSync(join(library.folder, "kestrilon.db"));
  // This route describes a library that can't be opened, where the list of records is refused with
  // 409.
  expect((await library.ask(memoryRoutes.library)).body).toMatchObject({
    status: "incompatible",
    libraryId: null,
    schemaVersion: "2",
    expectedSchemaVersion: 3,
  });
  expect(await library.ask(sourceRoutes.list)).toMatchObject(refused(409, "schema_incompatible"));

  const told: string[] = [];
  const stop = onLibraryRebuilt((rebuilt) => told.push(rebuilt.libraryId));
  const { body } = await library.ask(memoryRoutes.rebuild, { body: { confirm: "重建" } });
  // Ends the subscription, so that rebuilds in later tests don't reach this list.
  stop();
  // Compared byte for byte: the old file is moved or copied as it is, not converted.
  expect(readFileSync(body.backup!).equals(old)).toBe(true);
  expect(body.libraryId).not.toBe(libraryId);
  expect(told).toEqual([body.libraryId]);
  expect((await library.ask(memoryRoutes.library)).body).toMatchObject({
    status: "ok",
    revision: 0,
  });
  expect((await library.jobEnd(await feed("绿茶 好喝。"))).stage).toBe("done");
});

test("a damaged library can be set aside too", async () => {
  getStoreProvider().release("local");
  const path = join(library.folder, "kestrilon.db");
  // Writes 1000 bytes of plain text in place of the database, after the store has let go of the
  // file.
  writeFileSync(path, "No library".repeat(100));
  expect(await library.ask(sourceRoutes.list)).toMatchObject(refused(500, "file_damaged"));
  const { body } = await library.ask(memoryRoutes.rebuild, { body: { confirm: "重建" } });
  expect(readFileSync(body.backup!, "utf8")).toMatch(/^No library/);
  expect((await library.ask(sourceRoutes.list)).status).toBe(200);
});
