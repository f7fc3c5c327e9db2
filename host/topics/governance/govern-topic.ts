import type { MemberRef } from "#access";
import { defineMessages, messages } from "#language";
import {
  applyUserOperation,
  managementContext,
  ManagementRefusal,
  type ManagementContext,
  type ManagementInput,
} from "#managing";
import { DEFAULT_SCOPE, withMemoryTx, type ChangeAccumulator } from "#memory";
import { newId, type OperationSnapshot, type SqliteStoreImpl } from "#store";
import { decisionSnapshot, insertConfirmedContribution } from "../growth-write.ts";
import { hash } from "../hash.ts";
import { retireMembership, userMembership } from "../hierarchy/memberships.ts";
import { navKindOf, storeTopicState, topicState } from "../hierarchy/topic-state.ts";
import { shownTopic, type ShownTopic } from "../hierarchy/view.ts";
import { idsOf, memberKey } from "../member-refs.ts";

const topicMessages = defineMessages(
  { dissolved: "主题已解散" },
  { dissolved: "This topic no longer exists" },
);

/** One of the topics that a split makes; its members are ids of nodes and of events. */
export type TopicGroup = { name: string; memberIds: string[] };

export type TopicOperation = ManagementInput & {
  nodeId: string;
  operation: "rename" | "merge" | "split" | "dissolve";
  name?: string | undefined;
  /** The topic that takes over the members in a merge. */
  targetId?: string | undefined;
  groups?: TopicGroup[] | undefined;
};

/** `nodeIds`: the topics that a split made, the target of a merge, else the topic itself. */
export type TopicOutcome = { nodeIds: string[]; revision: number };

/** Topics that are still too small to be shown can be governed too. */
const RELAXED = { minMembers: 2, matureMembers: 2 };
const MOST_GROUPS = 20;

/** Does with a topic what the user wants; from then on clustering leaves the outcome alone. */
export function governTopic(store: SqliteStoreImpl, input: TopicOperation): TopicOutcome {
  const { nodeId, operation, targetId, groups = [] } = input;
  const management = managementContext(input);
  if (store.graph.getNode(nodeId)?.assetClass !== "nav") throw new ManagementRefusal("主题不存在");
  if (operation === "rename") return rename(store, nodeId, input.name, management);
  const topic = shownTopic(store, nodeId, RELAXED);
  if (!topic) throw new ManagementRefusal(messages(topicMessages).dissolved);

  const snapshot = decisionSnapshot(management, {
    operation: operation === "merge" ? "merge" : "correct",
    requestText: management.intentProof?.quote ?? `${operation}主题`,
    targets: [nodeId],
    fields: ["members"],
    beforeState: { memberIds: topic.memberIds },
    afterState: { operation, targetId: targetId ?? null, groups },
  });
  const reason = `graph-growth:topic-${operation}`;
  const { result, revision } = withMemoryTx(store, reason, (changes) => {
    const step = { store, topic, snapshot, changes };
    let nodeIds = [nodeId];
    if (operation === "merge") nodeIds = [merge(step, targetId)];
    else if (operation === "split") nodeIds = split(step, groups);
    else if (operation !== "dissolve") throw new ManagementRefusal("不支持的主题操作");
    store.privacy.addOperationSnapshot(snapshot);
    dissolve(step);
    return nodeIds;
  });
  return { nodeIds: result, revision };
}

/**
 * The two groups that take some nodes out of a topic under a new name; all other members, events too, stay
 * under the old one. Null unless they are members, and other nodes are left.
 */
export function splitOff(
  store: SqliteStoreImpl,
  topic: ShownTopic,
  { name, memberIds }: TopicGroup,
): TopicGroup[] | null {
  const selected = new Set(memberIds);
  const rest = topic.memberRefs.map(({ id }) => id).filter((id) => !selected.has(id));
  const nodes = new Set(topic.memberIds);
  if (selected.size === 0 || !selected.isSubsetOf(nodes) || selected.size === nodes.size)
    return null;
  return [
    { name, memberIds: [...selected] },
    { name: store.graph.getNode(topic.nodeId)?.name ?? "", memberIds: rest },
  ];
}

function isName(name: string | undefined): name is string {
  return name !== undefined && name.trim() !== "" && name.length <= 80;
}

function rename(
  store: SqliteStoreImpl,
  nodeId: string,
  name: string | undefined,
  management: ManagementContext,
): TopicOutcome {
  if (!isName(name)) throw new ManagementRefusal("主题名称不能为空且最多80字");
  const { revision } = applyUserOperation(store, {
    ...management,
    nodeId,
    operation: "correct",
    patch: { name: name.trim() },
    reason: "修改主题名称",
  });
  return { nodeIds: [nodeId], revision };
}

type Step = {
  store: SqliteStoreImpl;
  topic: ShownTopic;
  snapshot: OperationSnapshot;
  changes: ChangeAccumulator;
};

function merge(step: Step, targetId: string | undefined): string {
  const { store, topic, snapshot, changes } = step;
  const target = targetId && targetId !== topic.nodeId && shownTopic(store, targetId, RELAXED);
  if (!target || target.tier !== topic.tier)
    throw new ManagementRefusal("只能合并同层级的两个主题");
  const { nodeId } = target;
  for (const memberId of topic.memberIds)
    userMembership(store, memberId, nodeId, snapshot, changes);
  const all = [...target.memberRefs, ...topic.memberRefs];
  const memberRefs = [...new Map(all.map((ref) => [memberKey(ref), ref])).values()];
  const merged = manualState(step, memberRefs, hash(memberRefs));
  storeTopicState(store, nodeId, { ...topicState(store, nodeId), ...merged });
  changes.add({ nodeIds: [nodeId] });
  return nodeId;
}

function split(step: Step, groups: readonly TopicGroup[]): string[] {
  const placed = groups.flatMap(({ memberIds }) => memberIds);
  const members = new Set(step.topic.memberRefs.map(({ id }) => id));
  const isWhole =
    groups.length >= 2 &&
    groups.length <= MOST_GROUPS &&
    groups.every(({ name, memberIds }) => isName(name) && memberIds.length > 0) &&
    placed.length === members.size &&
    members.isSubsetOf(new Set(placed));
  if (!isWhole) throw new ManagementRefusal("拆分必须完整且不重复地分配原主题成员");
  return groups.map((group) => createTopic(step, group));
}

function createTopic(step: Step, group: TopicGroup): string {
  const { store, topic, snapshot, changes } = step;
  const nodeId = newId("node");
  const name = group.name.trim();
  const assertion = {
    assetClass: "nav" as const,
    kind: navKindOf(topic.tier),
    name,
    description: name,
    scope: DEFAULT_SCOPE,
    aliases: [],
    fields: ["name"],
  };
  const own = { ...snapshot, snapshotId: newId("snapshot"), targets: [nodeId] };
  insertConfirmedContribution(store, "node", nodeId, assertion, own, changes);
  const ids = new Set(group.memberIds);
  const memberRefs = topic.memberRefs.filter(({ id }) => ids.has(id));
  const state = manualState(step, memberRefs, hash(group.memberIds));
  storeTopicState(store, nodeId, { ...state, baselineMemberIds: state.memberIds });
  for (const memberId of state.memberIds)
    userMembership(store, memberId, nodeId, snapshot, changes);
  return nodeId;
}

/** The state keeps its members, so that clustering doesn't make the same topic again. */
function dissolve(step: Step): void {
  const { store, topic, snapshot, changes } = step;
  const { nodeId, memberIds } = topic;
  const state = topicState(store, nodeId) ?? { ...manualState(step, [], ""), mature: false };
  storeTopicState(store, nodeId, { ...state, manual: true, dissolved: true });
  for (const id of memberIds) retireMembership(store, id, nodeId, changes, snapshot.createdAt);
  changes.add({ nodeIds: [nodeId] });
}

function manualState({ topic, snapshot }: Step, memberRefs: MemberRef[], fingerprint: string) {
  return {
    tier: topic.tier,
    memberRefs,
    memberIds: idsOf(memberRefs),
    stableSince: snapshot.createdAt,
    mature: true,
    manual: true,
    dissolved: false,
    fingerprint,
  };
}
