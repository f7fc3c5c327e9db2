/*
 * Checks against a fresh test store which memories topics may be made of, and how a link that was
 * only inferred is taken back. The first test reads the members, restricts one of them and reads
 * again; the second rejects inferences on a link that a record also states, then on one that
 * nothing else supports.
 */
import { beforeEach, expect, test } from "vitest";
import type { SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { pairKeyOf, readSemanticMembers, rejectInference, semanticTopicFingerprint } from "#topics";

let store: SqliteStoreImpl;
beforeEach(() => {
  store = openTestStore();
});

const opinion = { assetClass: "cognition", kind: "opinion", name: "Tea beats coffee" } as const;
const claim = { assetClass: "knowledge", kind: "claim", name: "Water boils" } as const;

test("members are what anybody may be reminded of, each with whose opinion it is", () => {
  const { memoryId } = remember(store, { ...opinion, assertedBy: "other_person" });
  // Adds a second holder to the same opinion. The user's own claim outweighs the other person's,
  // so the composition is "self" and not "other".
  remember(store, { ...opinion, assertedBy: "user", stance: "endorsed" }, { memoryId });
  // Left out below: a claim whose evidence was not matched does not become a member.
  remember(store, claim, { evidence: { matchStatus: "unmatched" } });
  const secret = remember(store, { ...claim, description: "Water boils at 100 degrees" });
  // An entity is neither knowledge nor cognition, so it is not even listed as a possible member.
  remember(store, { assetClass: "entity", kind: "person", name: "Li Lei" });
  const dinner = remember(
    store,
    { title: "Dinner", body: "With Li Lei", eventType: "event", subjectKind: "self" },
    { memoryKind: "event" },
  );

  const read = () => readSemanticMembers(store);
  const members = read();
  const fact = { ref: { kind: "node", id: secret.memoryId }, composition: "fact" };
  expect(members[0]).toMatchObject({
    ref: { kind: "event", id: dinner.memoryId },
    text: "Dinner With Li Lei",
    composition: "memory",
    scopeKey: "general",
  });
  // Five memories were stored. After the event only the opinion and the second claim remain.
  expect(members.slice(1)).toHaveLength(2);
  expect(members).toContainEqual(
    expect.objectContaining({ ...fact, text: "Water boils\nWater boils at 100 degrees" }),
  );
  expect(members).toContainEqual(
    expect.objectContaining({ ref: { kind: "node", id: memoryId }, composition: "self" }),
  );

  store.graph.patchNode(secret.memoryId, { callPolicy: "soft_only" });
  // The restricted claim drops out, which leaves the event and the opinion. A member that goes
  // must change the fingerprint, or stored topics would pass for current.
  expect(read()).toHaveLength(2);
  expect(semanticTopicFingerprint(read())).not.toBe(semanticTopicFingerprint(members));
});

test("the user takes an inferred link back; what a record says about it stays", () => {
  const [a, b] = [opinion, claim].map((node) => remember(store, node).memoryId);
  const link = { fromNodeId: a, toNodeId: b, relation: "supports" } as const;
  const graphLink = { runId: "r", phase: "link", inputFingerprint: "f" };
  // With an id the inference joins an existing link; without one it makes a link of its own.
  const addInferred = (memoryId?: string) =>
    remember(
      store,
      { ...link, attributes: { graphLink } },
      {
        memoryKind: "edge",
        memoryId,
        contribution: { origin: "system" },
        evidence: { kind: "inference" },
      },
    ).memoryId;

  const stated = remember(store, link, { memoryKind: "edge" }).memoryId;
  addInferred(stated);
  expect(rejectInference(store, stated)).toEqual({
    removedInference: 1,
    relationStillActive: true,
  });
  // The inference is already gone, so a second rejection finds nothing to remove and does no harm.
  expect(rejectInference(store, stated)).toMatchObject({ removedInference: 0 });

  const guessed = addInferred();
  const revision = store.changes.currentRevision();
  expect(rejectInference(store, guessed)).toEqual({
    removedInference: 1,
    relationStillActive: false,
  });
  expect(store.graph.getEdge(guessed)).toBeNull();
  // Removing the link and noting the refusal count as one change, not two.
  expect(store.changes.currentRevision()).toBe(revision + 1);
  // The ids are given against the link's direction, b before a: the refusal holds for the pair,
  // whichever way a link runs.
  expect(store.settings.get(`graph-link:rejected:${pairKeyOf(b!, a!)}`)).toMatchObject({
    edgeId: guessed,
    scope: { level: "task" },
  });
  expect(rejectInference(store, "gone")).toBeNull();
});
