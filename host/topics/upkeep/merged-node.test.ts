/*
 * Checks what becomes of topics, summaries and discovered links when one memory is merged into
 * another. Each test fills a garden with notes, lets topics or links form, and then confirms
 * merges through `merge`. The topic code is reached through the reconcilers registered before each
 * test, so deletions and merges run here as they do for a caller of `#managing`.
 */
import { beforeEach, expect, test } from "vitest";
import {
  decideMerge,
  deleteMemorySources,
  setDeletedMembersReconciler,
  setMergedNodeReconciler,
} from "#managing";
import { newId, nowIso } from "#store";
import { topicGarden } from "#test/samples/topics";
import {
  completeDiscoveryAnswer,
  governTopic,
  listDiscoveries,
  reconcileDeletedMembers,
  reconcileMergedNode,
  removeDiscovery,
  stageDiscovery,
} from "#topics";

let garden: ReturnType<typeof topicGarden>;
type Note = ReturnType<typeof garden.notes>[number];

beforeEach(() => {
  garden = topicGarden();
  // Deleting and merging know nothing of topics themselves; they call what is registered here.
  setDeletedMembersReconciler(reconcileDeletedMembers);
  setMergedNodeReconciler(reconcileMergedNode);
});

/**
 * Proposes the pair and confirms it at once. The last argument of `decideMerge` names the memory
 * that survives, here always `kept`.
 */
function merge(dropped: Note, kept: Note) {
  const candidateId = newId("merge");
  const [aId, bId] = [dropped.memoryId, kept.memoryId];
  const open = { reason: "model_link", status: "pending", decidedAt: null } as const;
  garden.store.merges.propose({
    ...open,
    candidateId,
    aId,
    bId,
    kind: "claim",
    createdAt: nowIso(),
  });
  decideMerge(garden.store, candidateId, "confirmed", bId);
}

test("a merged memory stays in its topic, and in the user's rather than in another", async () => {
  const { store } = garden;
  const kiln = garden.notes("kiln", 14) as [Note, Note, Note, ...Note[]];
  const sea = garden.notes("sea", 12) as [Note, ...Note[]];
  const [loner] = garden.notes("rain", 1) as [Note];
  await garden.grow();
  merge(kiln[0], kiln[1]);
  // Both notes were in the topic, so 14 members become 13.
  expect(garden.topics()["Topic kiln"]?.memberIds).toHaveLength(13);
  merge(kiln[1], loner);
  // The surviving note was in no topic and takes over the place of the dropped one.
  expect(garden.topics()["Topic kiln"]?.memberIds).toContain(loner.memoryId);

  const { nodeId, memberIds } = garden.topics()["Topic kiln"]!;
  // The 13 members are split into 6 and 7. Their order is not known here, so the group that holds
  // `kiln[2]` is the one called "Mine".
  const groups = [memberIds.slice(0, 6), memberIds.slice(6)].map((ids) => ({
    name: ids.includes(kiln[2].memoryId) ? "Mine" : "Rest",
    memberIds: ids,
  }));
  governTopic(store, { nodeId, operation: "split", groups });
  merge(kiln[2], sea[0]);
  expect(garden.topics()["Mine"]?.memberIds).toContain(sea[0].memoryId);
  // Both notes had a topic. The one the user made wins, so the surviving note leaves "Topic sea",
  // which falls from 12 to 11, and keeps a single membership.
  expect(garden.topics()["Topic sea"]?.memberIds).toHaveLength(11);
  expect(store.graph.listActiveFrom(sea[0].memoryId, "member_of_cluster")).toHaveLength(1);
});

test("a summary goes with a deleted record also when its memory was merged meanwhile", async () => {
  const { store } = garden;
  const [first] = garden.notes("kiln", 12) as [Note];
  const [loner] = garden.notes("sea", 1) as [Note];
  await garden.grow();
  const { nodeId } = garden.topics()["Topic kiln"]!;
  merge(first, loner);
  await garden.grow();
  // Both sources go, so that neither record is left to carry the merged memory.
  deleteMemorySources(store, { sourceIds: [first.sourceId, loner.sourceId], mode: "exclusive" });
  const names = store.contributions.listByMemory("node", nodeId).map((c) => c.assertion.name);
  // One of the topic's two contributions has lost its name to the deletion mark; the other keeps
  // its own.
  expect(names).toEqual([expect.stringContaining("source_deleted"), "Topic kiln"]);
});

test("a discovered link goes on with the merged memory, and so does the user's no", () => {
  const { store } = garden;
  const [a, b, c, d] = garden.notes("kiln", 4) as [Note, Note, Note, Note];
  const run = { sessionId: "session", runId: "run" };
  // Stages a link and completes it with an answer that contains the quoted word and cites one
  // active piece of evidence from each side. An empty result means that no link was accepted.
  const propose = (from: Note, to: Note) => {
    const evidenceIds = [from, to].map(
      ({ memoryId }) =>
        store.evidence.listByMemory("node", memoryId).find(({ status }) => status === "active")!
          .evidenceId,
    ) as [string, string];
    const [fromNodeId, toNodeId] = [from.memoryId, to.memoryId];
    const [fromEvidenceIds, toEvidenceIds] = evidenceIds.map((id) => [id]) as [string[], string[]];
    const said = { reason: "Salt glaze", confidence: 0.8, answerQuote: "Salt" };
    const proposal = { fromNodeId, toNodeId, fromEvidenceIds, toEvidenceIds, ...said };
    stageDiscovery(store, proposal, run);
    return completeDiscoveryAnswer(store, {
      ...run,
      messageId: "message",
      answerText: `Salt ${evidenceIds.map((id) => `[[ev:${id}]]`).join("")}`,
      readNodeIds: new Set([fromNodeId, toNodeId]),
      readEvidenceIds: new Set(evidenceIds),
    });
  };
  propose(a, b);
  merge(b, c);
  const [found] = listDiscoveries(store, { status: "active" });
  // The link was found between a and b; since b went into c it now joins a and c. The ids are
  // sorted because either may come first.
  expect([found!.fromNodeId, found!.toNodeId].toSorted()).toEqual(
    [a.memoryId, c.memoryId].toSorted(),
  );
  expect(store.graph.getEdge(found!.edgeId!)?.status).toBe("active");

  removeDiscovery(store, { discoveryId: found!.proposalId });
  merge(c, d);
  // The refusal was given for a and c. With c merged into d it covers a and d, so the same
  // proposal yields nothing.
  expect(propose(a, d)).toEqual([]);
});
