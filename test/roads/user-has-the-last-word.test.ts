/*
 * Checks that what the user decides about a memory outlasts later readings of the record it came
 * from. The tests share one course: stage and finish a run, let the user correct, oppose, merge or
 * restrict, then stage the record again and look at the store. `stagedRun` brings in a record of
 * its own, while `stageRun` takes a source id and reads that record anew; much here hangs on this
 * difference. A run is published first and then completed or cancelled, and some tests look in
 * between. Each test opens its own store.
 */
import { expect, test } from "vitest";
import { buildEventHit, buildNodeHit, hitContext } from "#access";
import {
  applyUserOperation,
  decideMerge,
  recordAttitude,
  restrictEvent,
  type ManagementInput,
} from "#managing";
import { projectClaims } from "#memory";
import { cancelRun, completeRun, publishRun, type Run } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { sampleChunk } from "../samples/records.ts";
import { openTestStore } from "../samples/store.ts";
import { stagedRun, stageRun, type SampleWindow } from "../samples/run.ts";

/**
 * The quote stands word for word in the text, as it does in the other samples here.
 */
const LETTER: SampleWindow[] = [
  {
    text: "张三来信,说搬家了。",
    assets: [
      {
        id: "a1",
        assetClass: "entity",
        kind: "person",
        name: "张三",
        evidence: [{ quote: "张三来信" }],
        evidenceLevel: "direct",
      },
    ],
  },
];

/**
 * Hidden nodes are included, so a duplicate that was merely put out of sight would still show.
 * Only id and name are kept, which lets a test compare the whole list.
 */
const people = (store: SqliteStoreImpl) =>
  store.graph.listNodes({ includeHidden: true }).map(({ nodeId, name }) => ({ nodeId, name }));

/**
 * Publishing comes before completing. Tests that act between the two steps call them one by one
 * instead.
 */
function finish(store: SqliteStoreImpl, { runId }: Run) {
  publishRun(store, runId);
  completeRun(store, runId);
}

/**
 * The quote holds the very name that the correction puts in.
 */
const WORD = { sessionId: "s", runId: "r", messageId: "m", quote: "他叫张珊", verified: true };

// The two rows differ only in what is spread into the operation: nothing for the user himself, or
// an actor and the proof of the user's words.
test.each<[string, ManagementInput]>([
  ["the user", {}],
  ["an agent on the user's word", { actor: "model", intentProof: WORD }],
])("a name corrected by %s holds when the record is read again", (_, by) => {
  const store = openTestStore();
  const run = stagedRun(store, LETTER);
  finish(store, run);
  const [{ nodeId } = { nodeId: "" }] = people(store);
  const patch = { name: "张珊" };
  applyUserOperation(store, { ...by, nodeId, operation: "correct", patch, reason: "" });
  // The letter still says 张三. The second reading must find the same node by it and yet leave the
  // corrected name alone.
  finish(store, stageRun(store, run.sourceId, LETTER));
  expect(people(store)).toEqual([{ nodeId, name: "张珊" }]);
});

test("a view that the user has given up doesn't come back when its record is read again", () => {
  const store = openTestStore();
  const evidence = [{ quote: "张三来信" }];
  const view = { id: "v", assetClass: "cognition", kind: "preference", name: "写信", evidence };
  // These fields make the view the user's own, so that the record and the later attitude speak for
  // the same person.
  const users = { assertedBy: "user", attributionBasis: "source_identity", stance: "endorsed" };
  const asset = { ...view, ...users };
  const letter: SampleWindow[] = [
    { text: "张三来信,说搬家了。", assets: [asset], chunk: { speakerRole: "user" } },
  ];
  const run = stagedRun(store, letter, { mediaType: "conversation", ingestVia: "chat" });
  finish(store, run);
  const [{ nodeId: targetId } = { nodeId: "" }] = store.graph.listNodes();
  // The record says "endorsed", and this says the opposite afterwards.
  recordAttitude(store, { targetKind: "node", targetId, stance: "opposed" });
  finish(store, stageRun(store, run.sourceId, letter));
  const claims = projectClaims(store.contributions.listByMemory("node", targetId), []);
  // `toMatchObject` also compares the length of a list, so the second reading may not add a fresh
  // claim beside the outdated one.
  expect(claims).toMatchObject([{ stance: "endorsed", isOutdated: true }]);
});

// The function that ends the run is the second column, so both endings go through the same steps.
test.each([
  ["finishes", completeRun],
  ["is cancelled", cancelRun],
])("people merged while a run is being published stay one when it %s", (_, end) => {
  const store = openTestStore();
  finish(store, stagedRun(store, LETTER));
  // A second record with the same person, which is what makes a candidate for merging.
  const { runId } = stagedRun(store, LETTER);
  publishRun(store, runId);
  // The candidate is there as soon as the run is published, so the user can decide before the run
  // has ended.
  const [candidate] = store.merges.listPending();
  const { keptId } = decideMerge(store, candidate!.candidateId, "confirmed").result;
  end(store, runId);
  // A third record of the same name has to join the kept person. A node that came back from the
  // ended run would show up in the list below.
  finish(store, stagedRun(store, LETTER));
  expect(people(store)).toEqual([{ nodeId: keptId, name: "张三" }]);
});

test("reading a record again and again doesn't ask whether its people are the same", () => {
  const store = openTestStore();
  const run = stagedRun(store, LETTER);
  finish(store, run);
  // The same source each time, so its person is already known and there is nothing to ask.
  for (let again = 0; again < 3; again++) finish(store, stageRun(store, run.sourceId, LETTER));
  expect(store.merges.listPending()).toEqual([]);
  // The same text as a new record is another matter: its person could be someone else, so one
  // question is due.
  finish(store, stagedRun(store, LETTER));
  expect(store.merges.listPending()).toHaveLength(1);
});

/** A record of one secret, told as a claim and as an event in these words. */
const secretCalled = (name: string, quote = "张三来信"): SampleWindow[] => {
  // Claim and event share one quote, so both rest on the same words of the record.
  const evidence = [{ quote }];
  const claim = {
    assetClass: "knowledge",
    kind: "claim",
    assertedBy: "author",
    stance: "endorsed",
  };
  return [
    {
      text: "张三来信,说搬家了。",
      assets: [{ id: "a1", ...claim, name, evidence, evidenceLevel: "direct" }],
      events: [
        {
          eventType: "event",
          title: name,
          evidence,
          evidenceLevel: "direct",
        },
      ],
    },
  ];
};

/** The policies of the record's nodes and events that agents can read. */
function readable(store: SqliteStoreImpl, sourceId: string, allowSoftOnly = true): string[] {
  // `allowSoftOnly` decides whether `soft_only` memories may be read. The rest of the environment
  // stays the same for each call.
  const environment = { store, sessionId: null, allowSoftOnly, external: false };
  const context = hitContext(environment, "background", false);
  // Nodes come first, then events, each paired with the hit built from it. What is not allowed
  // drops out, so an empty list means that agents can read nothing of the record.
  return [
    ...store.graph.listNodes().map((node) => [node, buildNodeHit(context, node)] as const),
    ...store.memory
      .listBySourceRef(sourceId)
      .map((event) => [event, buildEventHit(context, event)] as const),
  ].flatMap(([{ callPolicy }, { allowed }]) => (allowed ? callPolicy : []));
}

// The columns are the title, the wording at the second reading, the policy the user sets, the
// policies of the active nodes afterwards, and what agents can then read.
test.each([
  // In other words it is a memory of its own, but the text behind it stays withheld.
  ["in other words", "换了住处", "restricted", ["normal", "restricted"], []],
  ["in the same words", "搬家", "restricted", ["restricted"], []],
  ["if it was only sensitive", "搬家", "soft_only", ["soft_only"], ["soft_only", "soft_only"]],
] as const)("what the user forgot stays so when it is read again %s", (...row) => {
  const [, name, callPolicy, policies, read] = row;
  const store = openTestStore();
  const first = stagedRun(store, secretCalled("搬家"));
  const { sourceId } = first;
  finish(store, first);
  // Node and event are both readable at first; otherwise the empty lists later would prove
  // nothing.
  expect(readable(store, sourceId)).toEqual(["normal", "normal"]);
  const [node] = store.graph.listNodes();
  const [event] = store.memory.listBySourceRef(sourceId);
  const restrict = { operation: "restrict", patch: { callPolicy }, reason: "" } as const;
  // The claim's node and the event are restricted separately, as each has a policy of its own.
  applyUserOperation(store, { nodeId: node!.nodeId, ...restrict });
  restrictEvent(store, event!.eventId, callPolicy, "");

  const { runId } = stageRun(store, sourceId, secretCalled(name));
  publishRun(store, runId);
  // Looked at before the run is completed, because the secret must not show for a moment either.
  expect(readable(store, sourceId)).not.toContain("normal");
  completeRun(store, runId);
  expect(readable(store, sourceId)).toEqual(read);
  const active = store.graph.listNodes({ lifecycleStatus: "active" });
  // In the first row the reworded node is "normal" by its own policy, yet nothing is readable: the
  // node's policy alone doesn't decide. The policies are sorted so that the order of the nodes
  // doesn't matter.
  expect(active.map((each) => each.callPolicy).toSorted()).toEqual(policies);
});

// The columns are the policy, the record's new text, the quote the new reading rests on, and what
// agents can read then. Three rows tell the secret again, the third in changed words. The last
// quotes something unrelated, so its node and event are both "normal".
test.each([
  ["restricted", "李四也在。张三来信,说搬家了。", "张三来信", []],
  ["soft_only", "李四也在。张三来信,说搬家了。", "张三来信", []],
  ["restricted", "李四也在。张三写信来,说他搬家了。", "张三写信来", []],
  ["restricted", "李四也在。今天和李四去爬山。", "去爬山", ["normal", "normal"]],
] as const)("a %s secret stays one when its record says later: %s", (...row) => {
  const [callPolicy, content, quote, read] = row;
  const store = openTestStore();
  const first = stagedRun(store, secretCalled("搬家"));
  const { sourceId } = first;
  finish(store, first);
  const restrict = { operation: "restrict", patch: { callPolicy }, reason: "" } as const;
  applyUserOperation(store, { nodeId: store.graph.listNodes()[0]!.nodeId, ...restrict });
  restrictEvent(store, store.memory.listBySourceRef(sourceId)[0]!.eventId, callPolicy, "");

  const anchor = { key: "para:0" };
  // The source and its new chunk carry the same version number, which makes the new text the
  // record's current one.
  store.sources.update(sourceId, { contentVersion: 2 });
  store.chunks.insertMany([sampleChunk({ sourceId, contentVersion: 2, anchor, content })]);
  finish(store, stageRun(store, sourceId, secretCalled("换了住处", quote)));
  // Shows that the new reading did leave a memory, so an empty list below means withheld and not
  // absent.
  expect(store.graph.listNodes().map(({ name }) => name)).toContain("换了住处");
  // With `allowSoftOnly` off, a `soft_only` secret has to be as unreadable as a restricted one.
  expect(readable(store, sourceId, false)).toEqual(read);
});
