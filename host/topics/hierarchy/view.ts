import type { HitContext, MemberRef } from "#access";
import type { SqliteStoreImpl } from "#store";
import { derivedId } from "../hash.ts";
import { pairKeyOf } from "../reject-inference.ts";
import { outlineMembers, sourceCountOf, type MemberOutline } from "../semantic-members.ts";
import { evaluateTopic } from "./evaluate.ts";
import { HierarchyRead } from "./hierarchy-read.ts";
import { floorOf, minimumOf, rules, type RuleOptions, type Tier } from "./rules.ts";
import { emptyComposition, type TopicComposition } from "./topic-state.ts";
import { idsOf, nodeRef } from "../member-refs.ts";

type TopicsRead = HierarchyRead<MemberOutline>;

/** A topic that the user sees, with its readable members. */
export type ShownTopic = {
  nodeId: string;
  tier: Tier;
  /** The members that are nodes. */
  memberIds: string[];
  memberRefs: MemberRef[];
  stableSince: string;
};

export type HierarchyTopic = ShownTopic & {
  maturity: "mature";
  composition: TopicComposition;
  sourceCount: number;
  parentId: string | null;
  nameLocked: boolean;
};

type DerivedEdge<Relation> = {
  edgeId: string;
  fromNodeId: string;
  toNodeId: string;
  relation: Relation;
  weight: 1;
};

/** Joins two topics whose members cite each other. */
type AggregateEdge = DerivedEdge<"related_to"> & { count: number; memberEdgeIds: string[] };

export type HierarchyView = {
  /** Those of tier 1 first, then by id. */
  topics: HierarchyTopic[];
  /** From a topic down to each member: the other way round than the stored memberships. */
  parentEdges: DerivedEdge<"member_of_cluster">[];
  aggregateEdges: AggregateEdge[];
  hiddenTopicIds: string[];
};

/**
 * All topics that the user sees. It reads every member, so it belongs into a reading thread. A caller that
 * gates the same memories hands in its `gateContext`.
 */
export function buildHierarchyView(
  store: SqliteStoreImpl,
  options: RuleOptions = {},
  context?: HitContext,
): HierarchyView {
  const read = new HierarchyRead(store, rules(options), outlineMembers, context);
  const shown = shownTopics(read);
  const shownIds = new Set(shown.map(({ nodeId }) => nodeId));
  const parents = read.parents();
  return {
    topics: shown.map((topic) => describe(read, topic, parents)),
    parentEdges: shown.flatMap(({ nodeId, memberIds }) =>
      memberIds
        .filter((memberId) => shownIds.has(memberId) || !read.node(memberId)?.isTopic)
        .map((memberId) => ({
          edgeId: derivedId("hierarchy", [nodeId, memberId]),
          fromNodeId: nodeId,
          toNodeId: memberId,
          relation: "member_of_cluster" as const,
          weight: 1 as const,
        })),
    ),
    aggregateEdges: aggregateEdges(read, parents, shownIds),
    hiddenTopicIds: read.topicIds().filter((topicId) => !shownIds.has(topicId)),
  };
}

/** One topic, if the user sees it. Nothing is read but the topic and its members. */
export function shownTopic(
  store: SqliteStoreImpl,
  topicId: string,
  options: RuleOptions = {},
): ShownTopic | null {
  return showTopic(new HierarchyRead(store, rules(options), outlineMembers), topicId);
}

/** The topics that the user sees, in the order of the view. */
export function shownTopics(read: TopicsRead): ShownTopic[] {
  const topicIds = read.topicIds();
  // Memories are read first and in bulk: a topic's access check then finds those of its members cached.
  const ofTier2 = topicIds.filter((topicId) => read.stateOf(topicId)?.tier !== 1);
  const refs = ofTier2.flatMap((topicId) => read.refsOf(topicId));
  const { graph, memory } = read.store;
  read.readable([
    ...memory.inFileOrder(idsOf(refs, "event")).map((id) => ({ kind: "event" as const, id })),
    ...graph.inFileOrder(idsOf(refs)).map(nodeRef),
  ]);
  read.readable(topicIds.filter((topicId) => !read.stateOf(topicId)?.dissolved).map(nodeRef));
  return topicIds
    .flatMap((topicId) => showTopic(read, topicId) ?? [])
    .toSorted((a, b) => a.tier - b.tier || (a.nodeId < b.nodeId ? -1 : 1));
}

function showTopic(read: TopicsRead, nodeId: string): ShownTopic | null {
  const state = read.stateOf(nodeId);
  if (state?.dissolved) return null;
  const members = read.membersOf(nodeId);
  if (!read.node(nodeId)?.isTopic) return null;
  const fewest = (state?.mature ? floorOf : minimumOf)(state?.tier ?? 2, read.rules);
  if (!state?.manual && members.length < fewest) return null;

  const memberRefs = members.map(({ ref }) => ref);
  const memberIds = idsOf(memberRefs);
  const holdsOnlyTopics = members.every(({ ref, isTopic }) => isTopic || ref.kind === "event");
  const tier = state?.tier ?? (holdsOnlyTopics ? 1 : 2);
  const standing =
    state?.memberRefs || tier === 1
      ? state
      : evaluateTopic(memberIds, nodeId, read.store.graph.listEdges(nodeId), state, read.rules);
  if (!standing?.mature) return null;
  return { nodeId, tier, memberIds, memberRefs, stableSince: standing.stableSince };
}

function describe(
  read: TopicsRead,
  topic: ShownTopic,
  parents: ReadonlyMap<string, string>,
): HierarchyTopic {
  const { nodeId } = topic;
  const leaves = read.leavesOf(nodeId);
  const composition = emptyComposition();
  for (const leaf of leaves) composition[leaf.composition]++;
  return {
    ...topic,
    maturity: "mature",
    composition,
    sourceCount: sourceCountOf(leaves),
    parentId: parents.get(nodeId) ?? null,
    nameLocked: read.store.graph.getNode(nodeId)!.userLockedFields.includes("name"),
  };
}

/** A citation between members of two topics joins those topics, and the topics above them. */
function aggregateEdges(
  read: TopicsRead,
  parents: ReadonlyMap<string, string>,
  shownIds: ReadonlySet<string>,
): AggregateEdge[] {
  const edges = new Map<string, AggregateEdge>();
  const join = (a: string | undefined, b: string | undefined, citationId: string) => {
    if (!a || !b || a === b || !shownIds.has(a) || !shownIds.has(b)) return;
    const edge = edges.getOrInsertComputed(pairKeyOf(a, b), (pairKey) => ({
      edgeId: derivedId("aggregate", pairKey),
      fromNodeId: a < b ? a : b,
      toNodeId: a < b ? b : a,
      relation: "related_to",
      weight: 1,
      count: 0,
      memberEdgeIds: [],
    }));
    if (edge.memberEdgeIds.at(-1) !== citationId) edge.count = edge.memberEdgeIds.push(citationId);
  };
  const isInTopic = (nodeId: string) => parents.has(nodeId) && !read.node(nodeId)?.isTopic;
  for (const { edgeId, fromNodeId, toNodeId } of read.citationsAmong(isInTopic)) {
    const [from, to] = [parents.get(fromNodeId)!, parents.get(toNodeId)!];
    join(from, to, edgeId);
    join(parents.get(from), parents.get(to), edgeId);
  }
  return [...edges.values()];
}
