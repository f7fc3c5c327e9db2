/*
 * Pairs up shown topics of the same tier and suggests those that overlap in members or cite each
 * other enough to be merged. The topics are first indexed by the members they own, and pairs are
 * then gathered from common members and after that from citations. Each pair is measured, and
 * those that reach the threshold come back strongest first. Nothing is written to the store here;
 * two caps bound the work, and `truncated` reports that one was hit.
 */
import type { TopicMergeSuggestion } from "#api";
import { pairKeyOf } from "../reject-inference.ts";
import type { HierarchyRead } from "./hierarchy-read.ts";
import type { Tier } from "./rules.ts";
import { shownTopics } from "./view.ts";
import { memberKey, nodeRef } from "../member-refs.ts";

/** The share of common members, or of possible citations, from which two topics may be one. */
const DEFAULT_THRESHOLD = 0.4;
/** The most topics that are noted for one memory. */
const MAX_OWNERS = 16;
/** The most pairs of topics that are looked at. */
const MAX_PAIRS = 4096;

export type MergeInspection = {
  suggestions: TopicMergeSuggestion[];
  inspectedPairs: number;
  /**
   * Set when a cap on owners or pairs was hit, so a likely pair may be absent. Cutting the list to
   * `limit` does not set it.
   */
  truncated: boolean;
};

type Topic = { nodeId: string; name: string; tier: Tier; leaves: Set<string> };
/** `citations` holds the pair keys of the nodes that cite each other. */
type Pair = { from: Topic; to: Topic; citations: Set<string> };

/** Topics of one tier that share many members or cite each other much. Only the user merges them. */
export function inspectHierarchyMerges(
  read: HierarchyRead,
  { threshold = DEFAULT_THRESHOLD, limit = 20 } = {},
): MergeInspection {
  // Written as a negation so that NaN is refused too. Zero is refused because every pair would
  // reach it.
  if (!(threshold > 0 && threshold <= 1)) throw new Error("invalid_merge_threshold");
  let truncated = false;
  const owners = new Map<string, Topic[]>();
  for (const { nodeId, tier } of shownTopics(read)) {
    const leaves = new Set(read.leavesOf(nodeId).map(({ ref }) => memberKey(ref)));
    const topic = { nodeId, tier, leaves, name: read.node(nodeId)!.name };
    for (const leaf of leaves) {
      const topics = owners.getOrInsertComputed(leaf, () => []);
      // A topic past the cap still counts this member in its own `leaves`, but is not paired
      // through it.
      if (topics.length < MAX_OWNERS) topics.push(topic);
      else truncated = true;
    }
  }

  const pairs = new Map<string, Pair>();
  function pairOf(a: Topic, b: Topic): Pair | undefined {
    if (a === b || a.tier !== b.tier) return undefined;
    const key = pairKeyOf(a.nodeId, b.nodeId);
    const [from, to] = a.nodeId < b.nodeId ? [a, b] : [b, a];
    // A pair already noted is still found once the cap is reached, so its citations go on
    // counting; only new pairs are refused.
    if (pairs.has(key) || pairs.size < MAX_PAIRS) {
      return pairs.getOrInsertComputed(key, () => ({ from, to, citations: new Set() }));
    }
    truncated = true;
    return undefined;
  }
  // This meets each pair in both orders and each topic with itself; `pairOf` folds the former into
  // one and drops the latter.
  for (const topics of owners.values())
    for (const a of topics) for (const b of topics) pairOf(a, b);
  const ownersOf = (nodeId: string) => owners.get(memberKey(nodeRef(nodeId))) ?? [];
  for (const { fromNodeId, toNodeId } of read.citationsAmong((id) => ownersOf(id).length > 0)) {
    for (const a of ownersOf(fromNodeId)) {
      for (const b of ownersOf(toNodeId))
        pairOf(a, b)?.citations.add(pairKeyOf(fromNodeId, toNodeId));
    }
  }

  // Sorting comes before the cut, so the weakest are lost. A limit of 0 still gives one
  // suggestion, and 500 gives at most 100.
  const suggestions = [...pairs.values()]
    .map((pair) => measure(pair, threshold))
    .filter(({ reasons }) => reasons.length > 0)
    .toSorted(strongestFirst)
    .slice(0, Math.min(100, Math.max(1, limit)));
  return { suggestions, inspectedPairs: pairs.size, truncated };
}

function measure({ from, to, citations }: Pair, threshold: number): TopicMergeSuggestion {
  const shared = from.leaves.intersection(to.leaves).size;
  // Topics of 10 and 8 members with 6 in common give 6 / 12 = 0.5. Topics in a pair have at least
  // one member each, so neither divisor is zero.
  const jaccard = shared / (from.leaves.size + to.leaves.size - shared);
  // Two nodes that cite each other both ways count once. With 4 and 5 members, 8 citing pairs give
  // 8 / 20 = 0.4, just enough by default.
  const density = citations.size / (from.leaves.size * to.leaves.size);
  const reasons: TopicMergeSuggestion["reasons"] = [];
  if (jaccard >= threshold) reasons.push("shared_members");
  if (density >= threshold) reasons.push("cross_citations");
  return {
    fromTopicId: from.nodeId,
    toTopicId: to.nodeId,
    fromName: from.name,
    toName: to.name,
    tier: from.tier,
    fromMemberCount: from.leaves.size,
    toMemberCount: to.leaves.size,
    sharedMemberCount: shared,
    sharedMemberJaccard: jaccard,
    citationCount: citations.size,
    citationDensity: density,
    threshold,
    reasons,
  };
}

function strongestFirst(a: TopicMergeSuggestion, b: TopicMergeSuggestion): number {
  // Equal strengths fall back to the ids, which keeps the order the same between runs.
  return (
    strength(b) - strength(a) ||
    a.fromTopicId.localeCompare(b.fromTopicId) ||
    a.toTopicId.localeCompare(b.toTopicId)
  );
}

function strength({ sharedMemberJaccard, citationDensity }: TopicMergeSuggestion): number {
  return Math.max(sharedMemberJaccard, citationDensity);
}
