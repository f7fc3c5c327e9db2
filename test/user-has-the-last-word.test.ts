import { expect, test } from "vitest";
import { applyUserOperation, decideMerge, type ManagementInput } from "#managing";
import { cancelRun, completeRun, publishRun, type Run } from "#publishing";
import { openTestStore, type SqliteStoreImpl } from "#store";
import { stagedRun, stageRun, type SampleWindow } from "../host/publishing/sample-run.ts";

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

const people = (store: SqliteStoreImpl) =>
  store.graph.listNodes({ includeHidden: true }).map(({ nodeId, name }) => ({ nodeId, name }));

function finish(store: SqliteStoreImpl, { runId }: Run) {
  publishRun(store, runId);
  completeRun(store, runId);
}

const WORD = { sessionId: "s", runId: "r", messageId: "m", quote: "他叫张珊", verified: true };

test.each<[string, ManagementInput, number]>([
  ["the user", {}, 1],
  // Only the user settles that both names mean one person; here the old name makes a second one.
  ["an agent on the user's word", { actor: "model", intentProof: WORD }, 2],
])("a name corrected by %s holds when the record is read again", (_, by, count) => {
  const store = openTestStore();
  const run = stagedRun(store, LETTER);
  finish(store, run);
  const [{ nodeId } = { nodeId: "" }] = people(store);
  const patch = { name: "张珊" };
  applyUserOperation(store, { ...by, nodeId, operation: "correct", patch, reason: "" });
  finish(store, stageRun(store, run.sourceId, LETTER));
  expect(people(store)).toContainEqual({ nodeId, name: "张珊" });
  expect(people(store)).toHaveLength(count);
});

test.each([
  ["finishes", completeRun],
  ["is cancelled", cancelRun],
])("people merged while a run is being published stay one when it %s", (_, end) => {
  const store = openTestStore();
  finish(store, stagedRun(store, LETTER));
  const { runId } = stagedRun(store, LETTER);
  publishRun(store, runId);
  const [candidate] = store.merges.listPending();
  const { keptId } = decideMerge(store, candidate!.candidateId, "confirmed").result;
  end(store, runId);
  finish(store, stagedRun(store, LETTER));
  expect(people(store)).toEqual([{ nodeId: keptId, name: "张三" }]);
});

test("reading a record again and again doesn't ask whether its people are the same", () => {
  const store = openTestStore();
  const run = stagedRun(store, LETTER);
  finish(store, run);
  for (let again = 0; again < 3; again++) finish(store, stageRun(store, run.sourceId, LETTER));
  expect(store.merges.listPending()).toEqual([]);
  finish(store, stagedRun(store, LETTER));
  expect(store.merges.listPending()).toHaveLength(1);
});
