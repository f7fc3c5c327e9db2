import { getTopicMembers, type MemberRef } from "#access";
import { withMemoryTx, type ChangeAccumulator } from "#memory";
import { nowIso, type SqliteStoreImpl } from "#store";
import { CANDIDATES } from "../clustering/candidates.ts";
import { forgetDiscoveriesOf } from "../discovery/records.ts";
import { retireMembership } from "../hierarchy/memberships.ts";
import { DEFAULT_HIERARCHY_RULES, floorOf } from "../hierarchy/rules.ts";
import { storeTopicState, topicStates } from "../hierarchy/topic-state.ts";
import { idsOf } from "../member-refs.ts";

/**
 * Takes deleted memories out of topics, candidates and discoveries, and dissolves the automatic topics that
 * have become too small. With `changes` it is part of the caller's transaction.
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
      retireMembership(store, memberId, topicId, changes, deleted.now ?? nowIso());
    }
    changes.add({ nodeIds: [topicId] });
  }
  forgetDiscoveriesOf(store, gone.node);
  for (const tier of [1, 2]) store.settings.delete(CANDIDATES + tier);
}
