import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { cancelRun, completeRun, publishRun } from "#publishing";
import type { ContributionRecord, SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { sampleRun } from "#test/samples/records";
import { stagedRun, stageRun } from "#test/samples/run";
import { openTestStore } from "#test/samples/store";
import {
  applyUserOperation,
  confirmAttribution,
  correctEvidence,
  decideMerge,
  joinEntities,
  updateEvent,
  deleteMemorySources,
  recordAttitude,
  reclassifyMemory,
  recordCognitionSignal,
  redactSpan,
  redactText,
  setDeletedMembersReconciler,
  TOMBSTONE,
  type DeletedMembers,
} from "../index.ts";

/** A library in a file, and what is still in that file, in any case, once all is erased. */
function openFile() {
  const folder = mkdtempSync(join(tmpdir(), "removal-"));
  const path = join(folder, "library.db");
  const store = openTestStore(path);
  return {
    store,
    leftOf: async (texts: string[]) => {
      await store.erasure.settled();
      store.close();
      const content = readFileSync(path, "utf8").toLowerCase();
      return texts.filter((text) => content.includes(text.toLowerCase()));
    },
    [Symbol.dispose]: () => {
      store.close();
      rmSync(folder, { recursive: true });
    },
  };
}

test.each([
  ["abcdefgh", 2, 5, `ab${TOMBSTONE}fgh`],
  ["abc", 1, 99, `a${TOMBSTONE}`],
  ["abc", 7, 9, `abc${TOMBSTONE}`],
  ["a😀b", 2, 3, `a${TOMBSTONE}b`],
  ["a😀😀b", 1, 4, `a${TOMBSTONE}b`],
])("%s without %i to %i", (text, start, end, expected) => {
  expect(redactText(text, start, end)).toBe(expected);
});

test("redacted texts are nowhere in the library's file", async () => {
  using file = openFile();
  const { store } = file;
  const source = { sourceId: "source_1" };
  const content = "开头。密码是 Quokka-4711。中间。住在 Wombatgasse 12。结尾。";
  const says = { name: "账号", assetClass: "knowledge", kind: "claim", description: "有" } as const;
  const quoted = (quote: string, evidence = {}) =>
    remember(store, says, { source, content, quote, evidence });
  const first = quoted("密码是 Quokka-4711");
  const { chunkId } = first;
  const inChunk = { chunkId, memoryId: first.memoryId };
  const kept = quoted("中间。", inChunk);
  const second = quoted("住在 Wombatgasse 12", inChunk);
  const last = quoted("结尾", inChunk);
  // The samples' own passages would hold the texts too.
  const others = [kept, second, last].map((sample) => sample.chunkId);
  for (const id of others) store.chunks.rewriteContent(id, "别的");

  const unplaced = quoted("密码: QUOKKA-4711", {
    chunkId: null,
    span: null,
    matchStatus: "unmatched",
  });
  store.chunks.rewriteContent(unplaced.chunkId, "别的");
  correctEvidence(store, { evidenceId: last.evidenceId, quote: "Wombatgasse 12。结尾" });
  store.dictionary.upsert({
    term: "袋熊",
    scopeDomain: "",
    targetNodeId: null,
    entryType: "term",
    exampleSpan: "他住在 Wombatgasse 12。",
    confirmedFrom: source.sourceId,
    status: "pending",
    createdAt: "2026-03-01T08:00:00.000Z",
    updatedAt: "2026-03-01T08:00:00.000Z",
  });
  const run = sampleRun(source.sourceId);
  store.runs.insertRun(run);
  const at = content.indexOf("结尾");
  const quotes = [
    {
      quote: "密码是 Quokka-4711",
      parts: [{ chunkId, span: [3, 17], quote: "密码是 Quokka-4711" }],
    },
    { quote: "结尾", parts: [{ chunkId, span: [at, at + 2], quote: "结尾" }] },
  ];
  const assets = [{ change: { name: "账号" }, quotes }];
  const none = { tags: [], edges: [], events: [], dictionary: [], entities: [], dropped: [] };
  const staged = { ...none, summary: "", assets };
  store.runs.upsertWindow({
    runId: run.runId,
    idx: 0,
    chunkIds: [chunkId],
    status: "published",
    staged,
    error: null,
    publishedAt: null,
  });

  const removed = ["Quokka-4711", "Wombatgasse 12"];
  for (const text of removed) {
    const start = store.chunks.get(chunkId)!.content.indexOf(text);
    redactSpan(store, { kind: "chunk", id: chunkId, start, end: start + text.length });
  }
  const after = store.chunks.get(chunkId)!.content;
  expect(after).toBe(`开头。密码是 ${TOMBSTONE}。中间。住在 ${TOMBSTONE}。结尾。`);
  const quoteOf = (evidenceId: string) => {
    const { span, quote } = store.evidence.get(evidenceId)!;
    return [quote, after.slice(...span!)];
  };
  expect(quoteOf(first.evidenceId)).toEqual([TOMBSTONE, `密码是 ${TOMBSTONE}`]);
  expect(quoteOf(kept.evidenceId)).toEqual(["中间。", "中间。"]);
  const window = store.runs.getWindow(run.runId, 0)!.staged as typeof staged;
  const [part] = window.assets[0]!.quotes[1]!.parts;
  expect(after.slice(...part!.span)).toBe("结尾");
  expect(store.privacy.listRedactions("chunk", chunkId)).toHaveLength(2);
  expect(redactSpan(store, { kind: "chunk", id: "chunk_gone", start: 0, end: 1 }).result).toBe(
    false,
  );
  expect(await file.leftOf([...removed, "QUOKKA", "结尾"])).toEqual(["结尾"]);
});

test.each([
  [
    "node",
    { name: "住址", assetClass: "knowledge", kind: "claim", description: "住在 Wombatgasse。" },
  ],
  ["event", { title: "搬家", body: "住在 Wombatgasse。" }],
] as const)(
  "a redacted %s shows the tombstone, and its history forgets the words",
  async (kind, says) => {
    using file = openFile();
    const { store } = file;
    const { memoryId: id } = remember(store, says, { memoryKind: kind, quote: "住在" });
    updateEvent(store, { eventId: id, patch: { body: "住在 Wombatgasse！" } });
    expect(redactSpan(store, { kind, id, start: 3, end: 14 }).result).toBe(true);
    expect(store.graph.getNode(id)?.description ?? store.memory.get(id)?.body).toContain(
      `住在 ${TOMBSTONE}`,
    );
    expect(store.privacy.listRedactions(kind, id)).toMatchObject([{ spanStart: 3, spanEnd: 14 }]);
    expect(redactSpan(store, { kind, id: "gone", start: 0, end: 1 }).result).toBe(false);
    expect(await file.leftOf(["Wombatgasse"])).toEqual([]);
  },
);

test("a passage is redacted in the earlier texts of its record too", () => {
  const store = openTestStore();
  const source = { sourceId: "source_1" };
  const says = { name: "住址", assetClass: "knowledge", kind: "claim" } as const;
  const old = remember(store, says, { source, content: "住在 Wombatgasse 12。", quote: "住在" });
  store.sources.update(source.sourceId, { contentVersion: 2 });
  const chunk = { ...store.chunks.get(old.chunkId)!, chunkId: "chunk_new", contentVersion: 2 };
  store.chunks.insertMany([chunk]);
  redactSpan(store, { kind: "chunk", id: "chunk_new", start: 3, end: 17 });
  expect(store.chunks.get(old.chunkId)!.content).toBe(`住在 ${TOMBSTONE}。`);
});

test("what is blacked out goes from the memories made of it, but not from those of other records", async () => {
  using file = openFile();
  const { store } = file;
  const text = "Quarrelled with Quokkarina about Wombatitis today. The café opens in May.";
  const quote = "Quarrelled with Quokkarina about Wombatitis";
  const person = {
    id: "p",
    assetClass: "entity",
    kind: "person",
    name: "Quokkarina",
    aliases: ["The Quokkarina"],
  };
  const { runId } = stagedRun(store, [
    {
      text,
      assets: [
        { ...person, evidence: [{ quote }] },
        {
          id: "c",
          assetClass: "knowledge",
          kind: "claim",
          name: "Café in May",
          description: "Opens in May, says Quokkarina",
          evidence: [{ quote: "The café opens in May" }],
        },
      ],
      events: [
        {
          eventType: "event",
          title: "Quarrel about Wombatitis",
          body: "It was about Wombatitis.",
          // In the model's own words.
          evidence: [{ quote: "Quarreled with  Quokkarina about Wombatitis today" }],
        },
      ],
    },
  ]);
  const [outcome] = publishRun(store, runId).result!;
  completeRun(store, runId);
  const [personId, claimId] = outcome!.nodeIds as [string, string];
  const [chunk] = store.chunks.listBySource(store.runs.getRun(runId)!.sourceId);
  const end = text.indexOf(" today");
  redactSpan(store, { kind: "chunk", id: chunk!.chunkId, start: 0, end });
  expect(store.graph.getNode(personId)).toMatchObject({ name: TOMBSTONE, aliases: [] });
  expect(store.graph.getNode(claimId)).toMatchObject({
    name: "Café in May",
    description: `Opens in May, says ${TOMBSTONE}`,
  });
  expect(store.memory.get(outcome!.eventIds[0]!)!.title).toBe(`Quarrel ${TOMBSTONE}`);
  expect(await file.leftOf(["Quokkarina", "Wombatitis"])).toEqual([]);
});

test("blacked-out words also leave cancelled readings, moved memories, tags and questions about words", async () => {
  using file = openFile();
  const { store } = file;
  const text = "Quokkarina called.";
  const evidence = [{ quote: "Quokkarina called" }];
  const first = stagedRun(store, [
    { text, events: [{ eventType: "event", title: "A call from Quokkarina", evidence }] },
  ]);
  publishRun(store, first.runId);
  cancelRun(store, first.runId);
  const claim = { id: "c", assetClass: "knowledge", kind: "claim", name: "Quokkarina calls" };
  const word = { term: "Quokkarina", entryType: "alias", referentKind: "person" };
  const assets = [{ ...claim, evidence }];
  const { runId } = stageRun(store, first.sourceId, [{ text, assets, dictionary: [word] }]);
  const [outcome] = publishRun(store, runId).result!;
  completeRun(store, runId);
  reclassifyMemory(store, { kind: "node", id: outcome!.nodeIds[0]!, targetClass: "event" });
  const tagIds = store.tags.ensure(["Quokkarina", "Calls"]).map(({ tagId }) => tagId);
  store.tags.addSourceTags(first.sourceId, tagIds, "ai");
  const [chunk] = store.chunks.listBySource(first.sourceId);
  redactSpan(store, { kind: "chunk", id: chunk!.chunkId, start: 0, end: "Quokkarina".length });
  expect(store.dictionary.listPending()).toEqual([]);
  expect(store.tags.listForSource(first.sourceId)).toMatchObject([{ name: "Calls" }]);
  expect(await file.leftOf(["Quokkarina"])).toEqual([]);
});

test("a blacked-out speaker is named neither as a view's holder nor by what refers to them", async () => {
  using file = openFile();
  const { store } = file;
  const text = "Quokkarina: Cafés are nice.";
  const evidence = [{ quote: text }];
  const anchor = { unit: "turn", speaker: "Quokkarina" };
  const view = { id: "v", assetClass: "cognition", kind: "opinion", name: "Cafés are nice" };
  const claim = { id: "c", assetClass: "knowledge", kind: "claim", name: "There are cafés" };
  const talk = { eventType: "state_change", title: "Talk", participants: ["Quokkarina"] };
  const { runId, sourceId } = stagedRun(store, [
    {
      text,
      chunk: { speakerRole: "other_person", anchor },
      assets: [
        { ...view, assertedBy: "other_person", assertedName: "Quokkarina", evidence },
        { ...claim, aboutRefs: ["Quokkarina"], evidence },
      ],
      edges: [{ relation: "related_to", from: "c", to: "Quokkarina", evidence }],
      events: [{ ...talk, fromState: "with Quokkarina", toState: "alone", evidence }],
    },
  ]);
  const [outcome] = publishRun(store, runId).result!;
  completeRun(store, runId);
  const nodeId = outcome!.nodeIds[0]!;
  const [{ contribId }] = store.contributions.listByMemory("node", nodeId) as [ContributionRecord];
  confirmAttribution(store, { nodeId, contribId, assertedBy: "user", rememberForSource: true });
  const [chunk] = store.chunks.listBySource(sourceId);
  redactSpan(store, { kind: "chunk", id: chunk!.chunkId, start: 0, end: "Quokkarina".length });
  expect(store.graph.getNode(nodeId)).toMatchObject({ name: "Cafés are nice", assertedBy: "user" });
  expect(await file.leftOf(["Quokkarina"])).toEqual([]);
});

test("a person whom other records also name keeps that name when one of them is redacted", () => {
  const store = openTestStore();
  const says = { assetClass: "entity", kind: "person", name: "Quokkarina" } as const;
  const first = remember(store, says);
  remember(store, says, { memoryId: first.memoryId });
  redactSpan(store, { kind: "chunk", id: first.chunkId, start: 0, end: 10 });
  expect(store.graph.getNode(first.memoryId)!.name).toBe("Quokkarina");
});

test("a merged person has no name any more that only the redacted record gave", async () => {
  using file = openFile();
  const { store } = file;
  const says = { assetClass: "entity", kind: "person", name: "Wombatina" } as const;
  const secret = remember(store, says);
  const open = remember(store, { ...says, name: "Tina" });
  const keepId = secret.memoryId;
  joinEntities(store, { keepId, otherIds: [open.memoryId] });
  redactSpan(store, { kind: "chunk", id: secret.chunkId, start: 0, end: 9 });
  expect(store.graph.getNode(keepId)).toMatchObject({ name: "Tina" });
  expect(await file.leftOf(["Wombatina"])).toEqual([]);
});

test("a run that is just reading a text doesn't write down what is redacted from it", () => {
  const store = openTestStore();
  const says = { name: "住址", assetClass: "knowledge", kind: "claim" } as const;
  const { chunkId, sourceId } = remember(store, says);
  const run = sampleRun(sourceId, { status: "running" });
  store.runs.insertRun(run);
  redactSpan(store, { kind: "chunk", id: chunkId, start: 0, end: 1 });
  expect(store.runs.getRun(run.runId)).toMatchObject({ status: "failed" });
});

/** A record with a memory of its own and one that another record supports too. */
function twoRecords(store: SqliteStoreImpl) {
  const source = { sourceId: "source_1" };
  const says = { assetClass: "knowledge", kind: "claim", description: "…" } as const;
  const own = remember(store, { ...says, name: "甲" }, { source, quote: "Quokka eins" });
  const shared = remember(store, { ...says, name: "乙" }, { source, quote: "Quokka zwei" });
  remember(store, { ...says, name: "乙" }, { memoryId: shared.memoryId });
  const target = { targetKind: "node", targetId: own.memoryId, stance: "endorsed" } as const;
  recordAttitude(store, target);
  return { ownId: own.memoryId, sharedId: shared.memoryId };
}

test.each([
  ["keep_structure", { own: "active", shared: "active" }],
  ["exclusive", { shared: "active" }],
  ["cascade", {}],
] as const)("deleting a record in the mode %s leaves no quote of it", async (mode, left) => {
  using file = openFile();
  const { store } = file;
  const { ownId, sharedId } = twoRecords(store);
  const deleted: DeletedMembers[] = [];
  setDeletedMembersReconciler((_store, members) => void deleted.push(members));
  const { result } = deleteMemorySources(store, { sourceIds: ["source_1", "source_gone"], mode });
  setDeletedMembersReconciler(() => {});

  expect(result).toMatchObject({ sources: 1, exclusiveNodes: [ownId], sharedNodes: [sharedId] });
  const statusOf = (id: string) => store.graph.getNode(id)?.lifecycleStatus;
  expect({ own: statusOf(ownId), shared: statusOf(sharedId) }).toEqual({
    own: undefined,
    shared: undefined,
    ...left,
  });
  const gone = [ownId, sharedId].filter((id) => !store.graph.getNode(id));
  expect(deleted.flatMap(({ nodeIds }) => nodeIds)).toEqual(gone);
  const attitude = store.settings.get(`attitude-current:node:${ownId}`);
  expect(attitude === null).toBe(mode !== "keep_structure");
  expect(store.privacy.listOperationSnapshots(1)).toMatchObject([
    { operation: "delete", targets: ["source_1"] },
  ]);
  store.erasure.begin();
  expect(await file.leftOf(["Quokka"])).toEqual([]);
});

test("a person's names leave the dictionary, and the file, with the last record about them", async () => {
  using file = openFile();
  const { store } = file;
  const person = { assetClass: "entity", kind: "person" } as const;
  const [quokka, wombat] = ["Quokka Hart", "Wombat Hart"].map((name) =>
    remember(store, { ...person, name }),
  );
  store.merges.propose({
    candidateId: "merge_1",
    aId: quokka!.memoryId,
    bId: wombat!.memoryId,
    kind: "person",
    reason: "same_name",
    status: "pending",
    createdAt: "2026-03-01T08:00:00.000Z",
    decidedAt: null,
  });
  decideMerge(store, "merge_1", "confirmed");
  const view = {
    name: "Quokkas are nice",
    assetClass: "cognition",
    kind: "opinion",
    attributes: { dedupeKey: "quokkasarenice, says Quokka" },
  } as const;
  const { memoryId: nodeId, contribId } = remember(store, view, {
    source: { sourceId: wombat!.sourceId },
  });
  const holder = { assertedBy: "other_person", assertedName: "Wombat Hart" } as const;
  confirmAttribution(store, { nodeId, contribId, ...holder, rememberForSource: false });
  const remove = ({ sourceId }: typeof quokka & object) =>
    deleteMemorySources(store, { sourceIds: [sourceId], mode: "exclusive" });
  remove(quokka!);
  expect(store.dictionary.listConfirmed()).toHaveLength(2);
  remove(wombat!);
  expect(store.dictionary.listConfirmed()).toEqual([]);
  store.erasure.begin();
  expect(await file.leftOf(["Quokka", "Wombat"])).toEqual([]);
});

test("a deleted person is offered as no word's meaning, in none of the records that ask", async () => {
  using file = openFile();
  const { store } = file;
  const person = { assetClass: "entity", kind: "person", name: "Quokka Hart" } as const;
  const { memoryId: nodeId, sourceId } = remember(store, person);
  const [first, second] = ["Call Q.", "Q. called"].map((name) => remember(store, { name }));
  const meaning = (label: string, nodeId: string | null) => {
    return { label, nodeId, reason: "", sourceIds: [first!.sourceId] };
  };
  const entryId = store.dictionary.upsert({
    term: "Q.",
    scopeDomain: "",
    targetNodeId: nodeId,
    entryType: "abbr",
    exampleSpan: "",
    candidates: [meaning("Quokka Hart", nodeId), meaning("Quentin", null)],
    confirmedFrom: first!.sourceId,
    status: "pending",
    createdAt: "2026-03-01T08:00:00.000Z",
    updatedAt: "2026-03-01T08:00:00.000Z",
  });
  store.dictionary.rememberSource(store.dictionary.get(entryId)!, second!.sourceId);
  deleteMemorySources(store, { sourceIds: [sourceId], mode: "cascade" });
  const asked = store.dictionary.reviewOccurrences().map(({ entry }) => entry);
  expect(asked).toMatchObject([
    { targetNodeId: null, candidates: [{ label: "Quentin" }] },
    { targetNodeId: null, candidates: [] },
  ]);
  store.erasure.begin();
  expect(await file.leftOf(["Quokka Hart"])).toEqual([]);
});

test("what was inferred from a deleted view goes with it, but not what the user added", async () => {
  using file = openFile();
  const { store } = file;
  const adopt = (name: string) => {
    const says = { name, assetClass: "cognition", kind: "opinion", assertedBy: "author" } as const;
    const { memoryId: nodeId, evidenceId, sourceId } = remember(store, says);
    const signals = [1, 2, 5].map((day) =>
      recordCognitionSignal(store, {
        nodeId,
        kind: "execution",
        evidenceIds: [evidenceId],
        sessionId: "session_1",
        runId: `run_${day}`,
        messageId: "message_1",
        userQuote: "我已经按这个办法执行了",
        at: `2026-03-0${day}T08:00:00Z`,
      }),
    );
    return { sourceId, inferredId: signals.at(-1)!.result.nodeId! };
  };
  const views = [adopt("Quokka"), adopt("晨跑")];
  const ownWords = { nodeId: views[1]!.inferredId, patch: { description: "只在夏天" } };
  applyUserOperation(store, { ...ownWords, operation: "correct", reason: "" });
  const sourceIds = views.map(({ sourceId }) => sourceId);
  deleteMemorySources(store, { sourceIds, mode: "exclusive" });
  expect(store.graph.listNodes()).toMatchObject([
    { nodeId: views[1]!.inferredId, description: "只在夏天" },
  ]);
  store.erasure.begin();
  expect(await file.leftOf(["Quokka"])).toEqual([]);
});

test("what only cancelled readings have said goes with the last of their records", () => {
  const store = openTestStore();
  const says = { title: "确诊" };
  const cancelled = {
    memoryKind: "event",
    contribution: { status: "retracted" },
    evidence: { status: "retracted" },
  } as const;
  const first = remember(store, says, { memoryKind: "event" });
  const { memoryId } = first;
  store.contributions.setStatus([first.contribId], "retracted", "2026-03-01T08:00:00.000Z");
  store.evidence.setStatus([first.evidenceId], "retracted");
  const second = remember(store, says, { ...cancelled, memoryId });
  updateEvent(store, { eventId: memoryId, patch: { occurredAt: "2026-03-01" } });

  const remove = (sourceId: string) =>
    deleteMemorySources(store, { sourceIds: [sourceId], mode: "exclusive" }).result.exclusiveEvents;
  expect(remove(first.sourceId)).toEqual([]);
  expect(remove(second.sourceId)).toEqual([memoryId]);
  expect(store.memory.get(memoryId)).toBeNull();
});

test("a kept memory names only its own deleted record, and a corrected quote goes with it", async () => {
  using file = openFile();
  const { store } = file;
  const says = { name: "甲", assetClass: "knowledge", kind: "claim" } as const;
  const own = remember(store, says, { content: "Quokka eins, Quokka zwei", quote: "Quokka eins" });
  correctEvidence(store, { evidenceId: own.evidenceId, quote: "Quokka zwei" });
  const sourceIds = [own.sourceId, remember(store, says).sourceId];
  deleteMemorySources(store, { sourceIds, mode: "keep_structure" });
  const { attributes } = store.contributions.get(own.contribId)!.assertion;
  expect(attributes?.["deletedSourceIds"]).toEqual([own.sourceId]);
  store.erasure.begin();
  expect(await file.leftOf(["Quokka"])).toEqual([]);
});

const CALL = "Quokkarina called about Wombatitis";

test.each([
  ["event", "active", "redacted", TOMBSTONE],
  ["event", "retracted", "redacted", TOMBSTONE],
  ["event", "retracted", "deleted", undefined],
  ["node", "active", "redacted", "A call"],
  ["node", "retracted", "deleted", undefined],
] as const)(
  "a corrected %s (%s) that was moved to another class forgets a %s record",
  async (kind, status, removal, titleLeft) => {
    using file = openFile();
    const { store } = file;
    const isEvent = kind === "event";
    const says = isEvent
      ? { title: "Quokkarina called", body: "About Wombatitis" }
      : { name: "Quokkarina called", description: "About Wombatitis" };
    const sample = remember(store, says, { memoryKind: kind, quote: CALL });
    const { memoryId: id, sourceId, chunkId } = sample;
    store.contributions.setStatus([sample.contribId], status, "2026-03-01T08:00:00.000Z");
    store.evidence.setStatus([sample.evidenceId], status);
    updateEvent(store, { eventId: id, patch: { occurredAt: "2026-03-01" } });
    const rename = { operation: "correct", patch: { name: "A call" }, reason: "" } as const;
    applyUserOperation(store, { nodeId: id, ...rename });
    const targetClass = isEvent ? "knowledge" : "event";
    const moved = reclassifyMemory(store, { kind, id, targetClass }).result;
    const titleOf = () => store.graph.getNode(moved.id)?.name ?? store.memory.get(moved.id)?.title;
    expect(titleOf()).toBe(isEvent ? "Quokkarina called" : "A call");

    if (removal === "redacted") {
      redactSpan(store, { kind: "chunk", id: chunkId, start: 0, end: CALL.length });
    } else {
      deleteMemorySources(store, { sourceIds: [sourceId], mode: "exclusive" });
      store.erasure.begin();
    }
    expect(titleOf()).toBe(titleLeft);
    expect(await file.leftOf(["Quokkarina", "Wombatitis"])).toEqual([]);
  },
);
