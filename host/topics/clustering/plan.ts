import { newId } from "#store";
import { floorOf, hasSettled, minimumOf, type Rules, type Tier } from "../hierarchy/rules.ts";
import type { TopicState } from "../hierarchy/topic-state.ts";
import { type SemanticMember } from "../semantic-members.ts";
import type { SemanticCandidate } from "./candidates.ts";
import type { SemanticGroup } from "./groups.ts";
import { byMemberKey, memberKey } from "../member-refs.ts";

/** An automatic topic that has enough members left to go on. */
type OldTopic = {
  nodeId: string;
  state: TopicState;
  /** Of all members, readable or not. */
  keys: string[];
  /** The readable members. */
  members: SemanticMember[];
  /** Those of them that are older than the newest memories, which alone are grouped. They stay where they are. */
  retained: SemanticMember[];
};

/** What a tier was like before the pass. */
export type TierHistory = {
  tier: Tier;
  topics: OldTopic[];
  candidates: SemanticCandidate[];
  /** The member keys of each topic that the user has dissolved. */
  suppressed: string[][];
  /** The ids of the topics that the user has governed. */
  manualIds: ReadonlySet<string>;
};

/** A topic as it is to be after the pass. */
export type PlannedTopic = {
  nodeId: string;
  isNew: boolean;
  members: SemanticMember[];
  stableSince: string;
  cosineSimilarity: number;
};

export type TierPlan = {
  candidates: SemanticCandidate[];
  topics: PlannedTopic[];
  /** The old topics that nothing continues. */
  unclaimed: string[];
};

/** The share of members that two lists have in common, measured against the longer one. */
function overlap(a: readonly string[], b: readonly string[]): number {
  const inB = new Set(b);
  return a.filter((key) => inB.has(key)).length / Math.max(a.length, b.length, 1);
}

/** Decides which groups continue a topic, which become one and which wait, and which topics end. */
export function planTier(groups: SemanticGroup[], history: TierHistory, rules: Rules): TierPlan {
  const { tier } = history;
  const floor = floorOf(tier, rules);
  const alike = 1 - rules.maxChangeRatio;
  const claimed = new Set(history.manualIds);
  const isFree = ({ nodeId }: { nodeId: string }) => !claimed.has(nodeId);
  const oldTopics = new Map(history.topics.map((topic) => [topic.nodeId, topic]));
  const closestTopic = closestOf(history.topics, ({ keys }) => keys);
  const closestCandidate = closestOf(history.candidates, ({ refs }) => refs.map(memberKey));
  const closestSuppressed = closestOf(history.suppressed, (keys) => keys);
  const largest = largestByOwner(groups);
  const plan: TierPlan = { candidates: [], topics: [], unclaimed: [] };

  for (const group of groups) {
    const owner = oldTopics.get(group.ownerId ?? "");
    // The retained members count for a topic's largest group only, or one stray member could take the topic over.
    const backing = owner && largest.get(owner.nodeId) === group ? owner.retained.length : 0;
    if (group.members.length + backing < floor || group.minCosine < rules.minConfidence) continue;
    const keys = group.members.map(({ ref }) => memberKey(ref));
    if (closestSuppressed(keys, alike)) continue;
    const topic = owner && isFree(owner) ? owner : closestTopic(keys, 0.5, isFree);
    if (!topic && keys.length < minimumOf(tier, rules)) continue;

    const previous = closestCandidate(keys, alike, isFree);
    const nodeId = topic?.nodeId ?? previous?.nodeId ?? newId("node_topic");
    claimed.add(nodeId);
    const baseline = previous?.baseline ?? previous?.refs.map(memberKey) ?? keys;
    const change = 1 - overlap(keys, baseline);
    const kept = previous && change <= rules.maxChangeRatio;
    const stableSince = topic?.state.stableSince ?? (kept ? previous.stableSince : rules.now);
    plan.candidates.push({
      nodeId,
      tier,
      refs: group.members.map(({ ref }) => ref),
      // The list is stored as one value, so a second list of members stands only where it is needed.
      ...(kept && !topic && change > 0 && { baseline }),
      stableSince,
      materialized: topic !== undefined,
    });
    if (!topic && !hasSettled(stableSince, rules)) continue;
    const members = [...group.members, ...(topic?.retained ?? [])].toSorted(byMemberKey);
    const cosineSimilarity = group.minCosine;
    plan.topics.push({ nodeId, isNew: !topic, members, stableSince, cosineSimilarity });
  }

  const placed = new Set(plan.topics.flatMap(({ members }) => members));
  for (const topic of history.topics.filter(isFree)) {
    const members = topic.members.filter((member) => !placed.has(member));
    if (topic.retained.length === 0 || members.length < floor) plan.unclaimed.push(topic.nodeId);
    else plan.topics.push(continuedWith(topic.nodeId, topic.state, members));
  }
  return plan;
}

/** A topic that goes on with these of its members, without any group behind it. */
export function continuedWith(
  nodeId: string,
  { stableSince, cosineSimilarity = 0 }: TopicState,
  members: SemanticMember[],
): PlannedTopic {
  const sorted = members.toSorted(byMemberKey);
  return { nodeId, isNew: false, members: sorted, stableSince, cosineSimilarity };
}

function largestByOwner(groups: SemanticGroup[]): Map<string | undefined, SemanticGroup> {
  const bySize = groups.toSorted((a, b) => a.members.length - b.members.length);
  return new Map(bySize.map((group) => [group.ownerId, group]));
}

/** Makes a search for the item that overlaps some member keys most, by `least` or more; the first wins a tie. */
function closestOf<Item>(items: readonly Item[], keysOf: (item: Item) => string[]) {
  const holders = new Map<string, { item: Item; keys: string[] }[]>();
  for (const item of items) {
    const holder = { item, keys: keysOf(item) };
    for (const key of holder.keys) holders.getOrInsertComputed(key, () => []).push(holder);
  }
  return (keys: string[], least: number, isOpen = (_item: Item) => true): Item | undefined => {
    let best: { item: Item; share: number } | undefined;
    for (const { item, keys: held } of new Set(keys.flatMap((key) => holders.get(key) ?? []))) {
      const share = isOpen(item) ? overlap(keys, held) : 0;
      if (share > (best?.share ?? 0)) best = { item, share };
    }
    return best && best.share >= least ? best.item : undefined;
  };
}
