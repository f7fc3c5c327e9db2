import { TOPIC_STATE_PREFIX } from "#access";
import type { MergedNode } from "#managing";
import type { ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import type { StructureAudit } from "../growth-write.ts";
import { moveDiscoveries } from "../discovery/move-discoveries.ts";
import { hasBeenMember, retireMembership } from "../hierarchy/memberships.ts";
import { storeTopicState, topicStates, type TopicState } from "../hierarchy/topic-state.ts";
import { idsOf, nodeRef } from "../member-refs.ts";

/**
 * Lets topics and discoveries go on with the node that one of theirs has been merged into. It is part of the
 * caller's transaction, which has moved the edges already.
 */
export function reconcileMergedNode(
  store: SqliteStoreImpl,
  merged: MergedNode,
  changes: ChangeAccumulator,
): void {
  moveMembership(store, merged, changes);
  moveSummaries(store, merged);
  moveDiscoveries(store, merged, changes);
}

function holds({ memberRefs = [] }: TopicState, nodeId: string): boolean {
  return memberRefs.some(({ id }) => id === nodeId);
}

/** If both nodes had a topic, the kept one stays in that which the user has made, else in its own. */
function moveMembership(
  store: SqliteStoreImpl,
  { droppedId, keptId, now }: MergedNode,
  changes: ChangeAccumulator,
): void {
  const claim = (state: TopicState) =>
    2 * Number(state.manual === true) + Number(holds(state, keptId));
  const holdersOf = (nodeId: string) =>
    [...topicStates(store, nodeId)].filter(([, state]) => holds(state, nodeId));
  const left = holdersOf(droppedId);
  if (left.length === 0) return;
  const holders = [...new Map([...left, ...holdersOf(keptId)])];
  const [home] = holders
    .filter(([, { dissolved }]) => !dissolved)
    .toSorted(([, a], [, b]) => claim(b) - claim(a));
  for (const [topicId, state] of holders) {
    const memberRefs = state.memberRefs!.filter(({ id }) => id !== droppedId && id !== keptId);
    // A topic that the user has dissolved keeps its list, so that it doesn't come back.
    if (state.dissolved || topicId === home?.[0]) memberRefs.push(nodeRef(keptId));
    else retireMembership(store, keptId, topicId, changes, now);
    storeTopicState(store, topicId, { ...state, memberRefs, memberIds: idsOf(memberRefs) });
    changes.add({ nodeIds: [topicId] });
  }
}

/** What a topic was summed up from decides who may read it, and that its summary goes with a deleted memory. */
function moveSummaries(store: SqliteStoreImpl, { droppedId, keptId, now }: MergedNode): void {
  const topicIds = store.settings
    .idsUnder(TOPIC_STATE_PREFIX)
    .filter((id) => hasBeenMember(store, droppedId, id));
  for (const contributions of store.contributions.listByMemories("node", topicIds).values()) {
    for (const { contribId, assertion } of contributions) {
      const audit = assertion.attributes?.graphGrowth as StructureAudit | undefined;
      if (!audit?.inputRefs.nodeIds.includes(droppedId)) continue;
      const ids = audit.inputRefs.nodeIds.map((id) => (id === droppedId ? keptId : id));
      const inputRefs = { ...audit.inputRefs, nodeIds: [...new Set(ids)] };
      const attributes = { ...assertion.attributes, graphGrowth: { ...audit, inputRefs } };
      store.contributions.updateAssertion(contribId, { ...assertion, attributes }, now);
    }
  }
}
