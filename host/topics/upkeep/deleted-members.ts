import { getTopicMembers, type MemberRef } from "#access";
import { reprojectMany, withMemoryTx, type ChangeAccumulator } from "#memory";
import { DELETED_SOURCE_QUOTE, nowIso, type SqliteStoreImpl } from "#store";
import { CANDIDATES } from "../clustering/candidates.ts";
import { forgetDiscoveriesOf } from "../discovery/records.ts";
import { retireMembership } from "../hierarchy/memberships.ts";
import { DEFAULT_HIERARCHY_RULES, floorOf } from "../hierarchy/rules.ts";
import { storeTopicState, topicStates } from "../hierarchy/topic-state.ts";
import { idsOf } from "../member-refs.ts";
import { workOf } from "./work.ts";

/**
 * Takes deleted memories out of topics, their summaries, candidates and discoveries, and dissolves the automatic
 * topics that have become too small. With `changes` it is part of the caller's transaction.
 */
export function reconcileDeletedMembers(
  store: SqliteStoreImpl,
  deleted: { nodeIds: string[]; eventIds: string[]; now?: string },
  changes?: ChangeAccumulator,
): void {
  if (!changes) {
    withMemoryTx(store, "graph-growth:deleted-members", (own) =>
      reconcileDeletedMembers(store, deleted, own),
    );
    return;
  }
  const { now = nowIso() } = deleted;
  const gone = { node: new Set(deleted.nodeIds), event: new Set(deleted.eventIds) };
  const isGone = ({ kind, id }: MemberRef) => gone[kind].has(id);
  for (const kind of ["node", "event"] as const) {
    for (const id of gone[kind]) store.embeddings.removeFor(kind, id);
  }
  for (const [topicId, state] of topicStates(store)) {
    if (state.dissolved) continue;
    const members = state.memberRefs ?? getTopicMembers(store, topicId);
    if (!members.some(isGone)) continue;
    const memberRefs = members.filter((member) => !isGone(member));
    const dissolved =
      !state.manual && memberRefs.length < floorOf(state.tier, DEFAULT_HIERARCHY_RULES);
    storeTopicState(store, topicId, {
      ...state,
      memberRefs,
      memberIds: idsOf(memberRefs),
      dissolved,
      mature: state.mature === true && !dissolved,
      fingerprint: "",
    });
    for (const memberId of idsOf(dissolved ? members : members.filter(isGone))) {
      retireMembership(store, memberId, topicId, changes, now);
    }
    changes.add({ nodeIds: [topicId] });
    // Without its summary a living topic is hidden until a pass has named it anew.
    workOf(store).lookSoon();
  }
  eraseSummaries(store, [...gone.node, ...gone.event], changes, now);
  forgetDiscoveriesOf(store, gone.node);
  for (const tier of [1, 2]) store.settings.delete(`${CANDIDATES}${tier}`);
}

/**
 * A model has summed up a topic in its members' words, and the topic above it in that topic's. Every such name
 * and summary goes, also an earlier one and that of a dissolved topic. No reader could see them any more, and
 * the next pass names a living topic anew.
 */
function eraseSummaries(
  store: SqliteStoreImpl,
  memberIds: string[],
  changes: ChangeAccumulator,
  now: string,
): void {
  const summaries = store.contributions
    .listTopicSummariesOf(memberIds)
    .filter(({ assertion }) => assertion.description !== DELETED_SOURCE_QUOTE);
  if (summaries.length === 0) return;
  const erased = { name: DELETED_SOURCE_QUOTE, description: DELETED_SOURCE_QUOTE };
  for (const { contribId, assertion } of summaries) {
    store.contributions.updateAssertion(contribId, { ...assertion, ...erased }, now);
  }
  const topicIds = [...new Set(summaries.map(({ memoryId }) => memoryId))];
  const topics = topicIds.map((memoryId) => ({ memoryKind: "node" as const, memoryId }));
  for (const topic of topics) store.admin.forgetHistory(topic);
  reprojectMany(store, topics, "graph-growth:deleted-members", changes);
  eraseSummaries(store, topicIds, changes, now);
}
