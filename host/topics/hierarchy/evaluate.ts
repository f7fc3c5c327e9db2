import { withMemoryTx } from "#memory";
import type { EdgeRecord, SqliteStoreImpl } from "#store";
import { hash } from "../hash.ts";
import { sourceCountOf } from "../semantic-members.ts";
import type { HierarchyRead } from "./hierarchy-read.ts";
import { hasSettled, type Rules } from "./rules.ts";
import { storeClusterState, storeTopicState, topicState } from "./topic-state.ts";
import type { TopicState } from "./topic-state.ts";
import { nodeRef } from "../member-refs.ts";

// Topics without a list of members come from older libraries. Only their edges say who belongs to them.

type Edge = Pick<EdgeRecord, "fromNodeId" | "toNodeId" | "relation" | "status" | "weight">;

/** The state of such a topic now: it is mature once enough members have held on to it for long enough. */
export function evaluateTopic(
  memberIds: string[],
  topicId: string,
  edges: readonly Edge[],
  old: TopicState | null,
  rules: Rules,
): TopicState {
  const members = new Set(memberIds);
  const baseline = new Set(old?.baselineMemberIds ?? memberIds);
  const changed = members.symmetricDifference(baseline).size;
  const isReset = changed / Math.max(members.size, baseline.size, 1) > rules.maxChangeRatio;
  const stableSince = (!isReset && old?.stableSince) || rules.now;
  const weights = edges
    .filter(({ status, relation }) => status === "active" && relation === "member_of_cluster")
    .filter(({ fromNodeId, toNodeId }) => toNodeId === topicId && members.has(fromNodeId))
    .map(({ weight }) => weight ?? 0);
  const confidence = weights.reduce((sum, weight) => sum + weight, 0) / (weights.length || 1);
  const isFirm = members.size >= rules.matureMembers && confidence >= rules.minConfidence;
  const manual = old?.manual ?? false;
  return {
    tier: 2,
    memberIds,
    baselineMemberIds: isReset ? memberIds : [...baseline],
    stableSince,
    mature: manual || (isFirm && hasSettled(stableSince, rules)),
    manual,
    dissolved: false,
    fingerprint: hash(memberIds),
  };
}

export type Evaluation = { nodeId: string; state: TopicState; sourceCount: number };

/** Evaluates every readable topic of tier 2 that its edges keep. */
export function evaluateEdgeKeptTopics(read: HierarchyRead): Evaluation[] {
  const edgeKept = read.topicIds().filter((topicId) => {
    const state = read.stateOf(topicId);
    return !state?.dissolved && state?.tier !== 1 && !state?.memberRefs && read.node(topicId);
  });
  if (edgeKept.length === 0) return [];
  const childrenOf = Map.groupBy(read.parents(), ([, parentId]) => parentId);
  return edgeKept.map((nodeId) => {
    const children = (childrenOf.get(nodeId) ?? []).map(([childId]) => childId).toSorted();
    const members = read.readable(children.map(nodeRef)).filter(({ isTopic }) => !isTopic);
    const memberIds = members.map(({ ref }) => ref.id);
    const edges = read.store.graph.listEdges(nodeId);
    const state = evaluateTopic(memberIds, nodeId, edges, read.stateOf(nodeId), read.rules);
    return { nodeId, state, sourceCount: sourceCountOf(members) };
  });
}

/** Stores the evaluations. Only a change of maturity or of members raises the library's revision. */
export function evolveHierarchy(
  store: SqliteStoreImpl,
  evaluations: readonly Evaluation[],
  now: string,
): void {
  withMemoryTx(store, "graph-growth:hierarchy", (changes) => {
    for (const { nodeId, state, sourceCount } of evaluations) {
      const old = topicState(store, nodeId);
      storeTopicState(store, nodeId, state);
      const memberCount = state.memberIds.length;
      if (state.mature)
        storeClusterState(store, { nodeId, tier: 2, memberCount, sourceCount }, now);
      const isSame =
        old && (old.mature ?? false) === state.mature && old.fingerprint === state.fingerprint;
      if (!isSame) changes.add({ nodeIds: [nodeId] });
    }
  });
}
