/*
 * Checks that deleting sources or wiping the memory removes both the rows and the words that came
 * from them. The deletion tests start from one small library whose memories rest on one source, on
 * two, or also on the user, and compare the preview, the three modes and the texts left in other
 * tables. The wipe tests use a real file and search its raw bytes, because deleted rows can
 * outlive their tables there. They depend on the order of wipe, compaction and close.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DELETED_SOURCE_QUOTE } from "./deleted-source.ts";
import type { ContributionRecord, MemoryRef } from "../provenance/contributions.ts";
import { openDatabase } from "../sql/driver.ts";
import type { EvidenceRecord } from "../provenance/evidence.ts";
import { newId, nowIso } from "../ids.ts";
import {
  sampleChunk,
  sampleEdge,
  sampleEvent,
  sampleNode,
  sampleSource,
} from "#test/samples/records";
import { openTestDatabase, openTestStore } from "#test/samples/store";
import type { SqliteStoreImpl } from "../store.ts";
import { compact } from "./wipe.ts";

/** A memory's contribution with one quote as evidence; without a source it is the user's own. */
function support(store: SqliteStoreImpl, memory: MemoryRef, sourceId: string | null) {
  const at = nowIso();
  const evidenceId = newId("ev");
  // The quoted words stand in the attributes here and again in the evidence row below, so a
  // deletion has to reach both places.
  const contribution: ContributionRecord = {
    ...memory,
    contribId: newId("contrib"),
    runId: null,
    windowIdx: null,
    sourceId,
    contentVersion: 1,
    coverage: { anchors: ["para:1"] },
    origin: sourceId ? "extract" : "user",
    assertion: { evidenceIds: [evidenceId], attributes: { notes: [{ quote: "secret words" }] } },
    status: "active",
    createdAt: at,
    updatedAt: at,
  };
  // The span covers the whole quote: "secret words" is 12 characters long, hence 0 to 12.
  const evidence: EvidenceRecord = {
    ...memory,
    evidenceId,
    kind: "quote",
    contribId: contribution.contribId,
    memoryRevision: 1,
    sourceId,
    contentVersion: 1,
    chunkId: null,
    span: [0, 12],
    quote: "secret words",
    matchStatus: "matched",
    speakerRole: "author",
    snapshotId: null,
    status: "active",
    createdAt: at,
  };
  store.contributions.insert(contribution);
  store.evidence.insertMany([evidence]);
  return { contribId: contribution.contribId, evidenceId };
}

/** Two records: the first alone supports a node and an event, both support the shared node. */
function library(path?: string) {
  const store = openTestStore(path);
  const [first, second] = [sampleSource(), sampleSource()];
  const [own, shared] = [sampleNode({ name: "Own" }), sampleNode({ name: "Shared" })];
  const event = sampleEvent();
  // The edge joins both nodes, so deleting either one takes it along.
  const edge = sampleEdge({ fromNodeId: own.nodeId, toNodeId: shared.nodeId });
  store.sources.insert(first);
  store.sources.insert(second);
  // Only the first source's chunk holds "secret"; a search for that word tells whether its text is
  // gone.
  store.chunks.insertMany([
    sampleChunk({ sourceId: first.sourceId, content: "the secret words stand here" }),
    sampleChunk({ sourceId: second.sourceId, content: "other words" }),
  ]);
  for (const node of [own, shared]) store.graph.writeNode(node, node.name);
  store.graph.writeEdge(edge);
  store.memory.writeEvent(event, event.title);
  const ownRef: MemoryRef = { memoryKind: "node", memoryId: own.nodeId };
  const sharedRef: MemoryRef = { memoryKind: "node", memoryId: shared.nodeId };
  const eventRef: MemoryRef = { memoryKind: "event", memoryId: event.eventId };
  const edgeRef: MemoryRef = { memoryKind: "edge", memoryId: edge.edgeId };
  const quote = support(store, ownRef, first.sourceId);
  // This second contribution has no source. The node still counts as exclusive to the first source
  // in the preview, since no other source supports it.
  support(store, ownRef, null);
  const sharedQuote = support(store, sharedRef, first.sourceId);
  support(store, sharedRef, second.sourceId);
  support(store, eventRef, first.sourceId);
  support(store, edgeRef, first.sourceId);
  return { store, first, second, ownRef, sharedRef, eventRef, edgeRef, quote, sharedQuote };
}

test("a preview tells apart what only the records support; it changes nothing", () => {
  const { store, first, second, ownRef, sharedRef, eventRef } = library();
  // The unknown id adds nothing: one source and one chunk are counted, not two.
  const impact = store.admin.previewSourceDeletion([first.sourceId, "unknown"]);
  expect(impact).toEqual({
    sources: 1,
    chunks: 1,
    exclusiveNodes: [ownRef.memoryId],
    sharedNodes: [sharedRef.memoryId],
    edges: 1,
    events: 1,
    exclusiveEvents: [eventRef.memoryId],
    sharedEvents: [],
  });
  // With both sources in the request, no source outside it supports the shared node, so that one
  // turns exclusive as well.
  const both = store.admin.previewSourceDeletion([first.sourceId, second.sourceId]);
  expect(both.exclusiveNodes).toHaveLength(2);
  // An empty request returns before anything is removed, even in the widest mode.
  expect(store.admin.deleteSources([], "cascade").reproject).toEqual([]);
  expect(store.sources.count()).toBe(2);
});

// The last column names the memories handed back for reprojection. The edge is in it for each
// mode, also where it went with its node, because `deleteSources` filters out only the nodes and
// events it deleted.
test.each([
  ["source_only", 2, ["own", "shared", "event", "edge"]],
  ["exclusive", 1, ["shared", "edge"]],
  ["cascade", 0, ["edge"]],
] as const)("deletion %s leaves %i nodes", (mode, nodes, remaining) => {
  const made = library();
  const { store, first, second } = made;
  const { reproject } = store.admin.deleteSources([first.sourceId], mode);
  // Compared as sets, so the order of the returned memories doesn't matter.
  expect(new Set(reproject)).toEqual(new Set(remaining.map((name) => made[`${name}Ref`])));
  expect(store.graph.listNodes()).toHaveLength(nodes);
  expect(store.sources.list().map((source) => source.sourceId)).toEqual([second.sourceId]);
  expect(store.search.chunks(["secret"], { limit: 5 }).items).toEqual([]);
  expect(store.search.nodes(["own", "shared"], { limit: 5 }).items).toHaveLength(nodes);
  // The edge needs both its ends: it survives only in the mode that leaves two nodes.
  expect(store.graph.listEdges(made.sharedRef.memoryId)).toHaveLength(nodes === 2 ? 1 : 0);
});

test("no readable trace of a deleted record stays behind, only that there was one", () => {
  const { store, first, ownRef, quote, sharedQuote } = library();
  // The same object goes under two keys, to show that one setting is dropped whole while the other
  // stays with just its quote replaced.
  const mention = { item: quote.evidenceId, userQuote: "secret words", note: "kept" };
  store.settings.set("graph-growth:discovery:1", mention);
  store.settings.set("profile", mention);
  store.settings.set(`source-attribution:${first.sourceId}:x`, true);
  // The words stand in the request and nested inside the earlier state, so replacing top-level
  // fields alone would not pass.
  store.privacy.addOperationSnapshot({
    snapshotId: "opsnap_1",
    operation: "correct",
    status: "applied",
    actor: "user",
    requestText: "secret words",
    targets: [ownRef.memoryId],
    fields: [],
    beforeState: { claims: [{ quote: "secret words" }] },
    afterState: {},
    threadId: null,
    messageId: null,
    createdAt: nowIso(),
  });
  store.versions.insert({
    ...ownRef,
    versionId: newId("ver"),
    revision: 1,
    projection: { name: "Own", exampleSpan: "secret words" },
    derivedFromContribs: [],
    reason: "",
    createdAt: nowIso(),
  });
  // This mode keeps the memories and their provenance, so the words must be overwritten in place;
  // the other modes would delete the own node's rows together with the node.
  store.admin.deleteSources([first.sourceId], "source_only");

  // The evidence stays active and goes on supporting its node, but no longer points to a source or
  // a position in its text.
  expect(store.evidence.get(quote.evidenceId)).toMatchObject({
    status: "active",
    quote: DELETED_SOURCE_QUOTE,
    sourceId: null,
    span: null,
  });
  // The source's id moves into the attributes, which is the mark that a source once stood behind
  // this contribution.
  expect(store.contributions.get(sharedQuote.contribId)).toMatchObject({
    status: "active",
    sourceId: null,
    coverage: { anchors: [] },
    assertion: {
      attributes: {
        notes: [{ quote: DELETED_SOURCE_QUOTE }],
        deletedSourceIds: [first.sourceId],
        originalSourceDeleted: true,
      },
    },
  });
  expect(store.privacy.getOperationSnapshot("opsnap_1")).toMatchObject({
    requestText: DELETED_SOURCE_QUOTE,
    beforeState: { claims: [{ quote: DELETED_SOURCE_QUOTE }] },
  });
  // Only the quoted field is replaced; the name in the same projection stays readable.
  expect(store.versions.latest("node", ownRef.memoryId)?.projection).toEqual({
    name: "Own",
    exampleSpan: DELETED_SOURCE_QUOTE,
  });
  // The two keys missing here were removed entirely. In the profile, the evidence id and the note
  // are unchanged.
  expect(store.settings.all()).toEqual({
    profile: { ...mention, userQuote: DELETED_SOURCE_QUOTE },
  });
});

/** Runs a test on a library file of its own. */
function withFile(work: (path: string) => void) {
  const folder = mkdtempSync(join(tmpdir(), "wipe-"));
  try {
    work(join(folder, "kestrilon.db"));
  } finally {
    // Runs also when a check fails, and takes the database's side files along with the folder.
    rmSync(folder, { recursive: true });
  }
}

test("after a wipe and its compaction the file holds none of the words", () => {
  withFile((path) => {
    const { store } = library(path);
    store.settings.set("profile", { name: "Kim" });
    store.settings.set("graph-link:rejected:1", "secret");
    store.meta.set("memory_revision", "7");
    // The counts are taken before the tables are emptied, so they tell what was there.
    expect(store.admin.wipeMemory()).toEqual({
      sources: 2,
      chunks: 2,
      nodes: 2,
      edges: 1,
      events: 1,
      dictionary: 0,
    });
    // SQLite refuses VACUUM inside a transaction, so compaction has to be a step of its own after
    // the wipe.
    expect(() => store.transaction(() => store.admin.compactAfterWipe())).toThrow("VACUUM");
    store.admin.compactAfterWipe();
    // The write-ahead log can hold old pages too. The store must still be open here: closing the
    // last connection normally deletes the log, and reading it would then fail.
    for (const file of [path, `${path}-wal`])
      expect(readFileSync(file).includes("secret")).toBe(false);

    expect(store.settings.all()).toEqual({ profile: { name: "Kim" } });
    // The revision goes on from 7 to 8 rather than starting over.
    expect(store.meta.get("memory_revision")).toBe("8");
    expect(store.meta.get("external_mcp_generation")).toHaveLength(36);
    expect(store.search.chunks(["words"], { limit: 5 }).items).toEqual([]);
    // The emptied search index has to keep working: new text is found again, and a chunk without
    // its source is still refused.
    store.sources.insert(sampleSource({ sourceId: "s" }));
    store.chunks.insertMany([sampleChunk({ sourceId: "s", content: "new words" })]);
    expect(store.search.chunks(["words"], { limit: 5 }).items).toHaveLength(1);
    expect(() => store.chunks.insertMany([sampleChunk({ sourceId: "missing" })])).toThrow(
      "FOREIGN",
    );
    store.close();
  });
});

test("a wipe that was cut off before its compaction is finished when the library opens again", () => {
  withFile((path) => {
    const holdsWord = () => readFileSync(path).includes("quokka");
    const { store } = library(path);
    store.sources.insert(sampleSource({ sourceId: "s" }));
    // 7 characters times 20,000 make 140,000, far more than one database page can hold.
    store.chunks.insertMany([sampleChunk({ sourceId: "s", content: "quokka ".repeat(20_000) })]);
    store.admin.wipeMemory();
    store.close();
    // Deleting rows leaves their bytes in the file. Without this check, the last one could pass
    // although the reopening had done nothing.
    expect(holdsWord()).toBe(true);

    // Opening alone has to finish the compaction; nothing here calls it.
    openTestStore(path).close();
    expect(holdsWord()).toBe(false);
  });
});

test("a log that someone still reads is no erasure", () => {
  withFile((path) => {
    const db = openTestDatabase(path);
    // Without a wait for locks, the blocked compaction fails at once.
    db.exec("PRAGMA busy_timeout = 0");
    const reader = openDatabase(path);
    // BEGIN alone takes no snapshot in SQLite; the SELECT does, and the open transaction then
    // keeps the log in use.
    reader.exec("BEGIN; SELECT count(*) FROM sources");
    expect(() => compact(db)).toThrow("still holds deleted content");
    // Closing ends the reader's transaction, so the same call now succeeds.
    reader.close();
    compact(db);
    db.close();
  });
});
