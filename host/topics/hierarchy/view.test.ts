/*
 * Checks when a topic without a stored member list is shown, at the exact bounds of the default
 * rules. The cases build such a topic from edges, set its state by hand and read the view at a
 * chosen time. Two further tests cover the background job that first gives it a state, and the
 * refusal of senseless rules.
 */
import { expect, test } from "vitest";
import { TOPIC_STATE_PREFIX } from "#access";
import { remember } from "#test/samples/memory";
import { topicGarden } from "#test/samples/topics";
import { buildHierarchyView, reconcileHierarchyAfterIngest, topicState } from "#topics";

/**
 * Days counted from 1 January 2030 in UTC, so neighbours lie exactly 24 hours apart.
 */
const day = (count: number) => new Date(Date.UTC(2030, 0, count)).toISOString();

/** A topic as older libraries have it: nothing but edges say who belongs to it. */
function edgeKeptTopic(size: number, weight: number) {
  const garden = topicGarden();
  const { store } = garden;
  const toNodeId = remember(store, { assetClass: "nav", kind: "mid", name: "Old" }).memoryId;
  const memberIds = garden.notes("kiln", size).map(({ memoryId }) => memoryId);
  for (const fromNodeId of memberIds) {
    const edge = { fromNodeId, toNodeId, relation: "member_of_cluster", weight } as const;
    remember(store, edge, { memoryKind: "edge" });
  }
  return { ...garden, topicId: toNodeId, memberIds };
}

// The first row meets each bound exactly; the next three miss one each by a single step. Of 20
// members, 6 newcomers are a share of 0.3 and still pass, while 7 are 0.35 and do not.
test.each([
  { size: 11, weight: 0.75, days: 3, newcomers: 0, isShown: true },
  { size: 10, weight: 0.75, days: 3, newcomers: 0, isShown: false },
  { size: 11, weight: 0.74, days: 3, newcomers: 0, isShown: false },
  { size: 11, weight: 0.75, days: 2, newcomers: 0, isShown: false },
  { size: 20, weight: 0.75, days: 3, newcomers: 6, isShown: true },
  { size: 20, weight: 0.75, days: 3, newcomers: 7, isShown: false },
])("a topic that its edges keep: %j", ({ size, weight, days, newcomers, isShown }) => {
  const { store, topicId, memberIds } = edgeKeptTopic(size, weight);
  // Leaving the first members out of the baseline makes them newcomers. Without `memberRefs` the
  // view evaluates the edges, and without `mature` the minimum for new topics applies.
  const state = { tier: 2, baselineMemberIds: memberIds.slice(newcomers), stableSince: day(1) };
  store.settings.set(`${TOPIC_STATE_PREFIX}${topicId}`, state);
  const { topics, hiddenTopicIds } = buildHierarchyView(store, { now: day(1 + days) });
  expect([topics.length, hiddenTopicIds.length]).toEqual(isShown ? [1, 0] : [0, 1]);
});

test("the background job starts the clock of such a topic, without a model", async () => {
  // No state is stored beforehand, and three members are too few to settle.
  const { store, topicId, deps, namings } = edgeKeptTopic(3, 1);
  await reconcileHierarchyAfterIngest(store, deps, { now: day(1) });
  expect(topicState(store, topicId)).toMatchObject({ stableSince: day(1), mature: false });
  expect(namings).toEqual([]);
});

// Each case breaks one check: 10 fails because it lies below the default `minMembers` of 11. The
// rules are checked before anything is read, so an empty garden will do.
test.each([{ minMembers: 1 }, { matureMembers: 10 }, { maxChangeRatio: 1.5 }, { now: "soon" }])(
  "the rules %j are refused",
  (rules) => {
    expect(() => buildHierarchyView(topicGarden().store, rules)).toThrow("无效的主题凝聚参数");
  },
);
