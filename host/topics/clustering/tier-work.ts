import { buildNodeHit } from "#access";
import { cachedMemberVectors, EMBEDDING_REVISION, type MemberText } from "#recall";
import type { HierarchyRead } from "../hierarchy/hierarchy-read.ts";
import type { SemanticTopic } from "../hierarchy/materialize.ts";
import { floorOf, minimumOf, type Tier } from "../hierarchy/rules.ts";
import { topicStates, type TopicQuality } from "../hierarchy/topic-state.ts";
import { pairKeyOf } from "../reject-inference.ts";
import { semanticTopicFingerprint } from "../semantic-members.ts";
import type { SemanticMember } from "../semantic-members.ts";
import { CANDIDATES, storedCandidates } from "./candidates.ts";
import { groupsOf } from "./groups.ts";
import { continuedWith, planTier } from "./plan.ts";
import type { PlannedTopic, TierHistory, TierPlan } from "./plan.ts";
import type { Survey } from "./survey.ts";
import { byMemberKey, idsOf, memberKey, nodeRef } from "../member-refs.ts";

/** A topic of the plan, as much as the host needs to count it. */
export type TopicStep = { isNew: boolean; size: number; isUnchanged: boolean };

/** The failure of a pass whose reading of the library no longer holds. */
export const INPUT_CHANGED = "embedding_input_changed";

/** How many members without a vector are handed to the host at a time. */
const PAGE = 64;

/** The reading side of the pass over one tier. It holds the members and vectors, which never reach the host. */
export class TierWork {
  /** The automatic topics that have too few readable members left. */
  readonly belowFloor: string[] = [];
  /** What is grouped: nothing that a topic of the user's holds. */
  readonly members: SemanticMember[];
  readonly #read: HierarchyRead;
  readonly #history: TierHistory;
  /** Topics of the user's that nobody can read, because their summary was made from a memory that is gone. */
  readonly #stranded: PlannedTopic[] = [];
  readonly #vectors: Map<string, Float32Array>;
  readonly #missing: SemanticMember[];
  #plan: TierPlan | undefined;

  constructor(survey: Survey, tier: Tier) {
    const read = (this.#read = survey.read);
    const { store, rules } = read;
    const newest = new Set(tier === 2 ? survey.members : liveTopics(read));
    const automatic = new Set(newest);
    const manualIds = new Set<string>();
    const candidates = storedCandidates(store, tier);
    this.#history = { tier, topics: [], candidates, suppressed: [], manualIds };

    for (const [nodeId, state] of topicStates(store)) {
      if (state.manual) manualIds.add(nodeId);
      if (state.manual && state.dissolved) {
        const refs = state.memberRefs ?? state.memberIds.map(nodeRef);
        this.#history.suppressed.push(refs.map(memberKey));
      }
      if (state.dissolved || state.tier !== tier) continue;
      const members = read.membersOf(nodeId);
      if (state.manual) {
        for (const member of members) automatic.delete(member);
        if (members.length > 0 && isStranded(read, nodeId)) {
          this.#stranded.push(continuedWith(nodeId, state, members));
        }
      } else if (members.length < floorOf(tier, rules)) {
        this.belowFloor.push(nodeId);
      } else {
        const keys = read.refsOf(nodeId).map(memberKey);
        const retained = members.filter((member) => !newest.has(member));
        this.#history.topics.push({ nodeId, state, keys, members, retained });
      }
    }
    const hasWork = automatic.size >= minimumOf(tier, rules) || this.#history.topics.length > 0;
    this.members = hasWork ? [...automatic] : [];
    this.#vectors = cachedMemberVectors(store, this.members);
    this.#missing = this.members.filter(({ ref }) => !this.#vectors.has(memberKey(ref)));
  }

  get missingCount(): number {
    return this.#missing.length;
  }

  /** The next members, from a position on, whose vectors the host must compute and store. */
  missing(from: number): MemberText[] {
    return this.#missing.slice(from, from + PAGE);
  }

  /** Groups the members, once all their vectors are stored. */
  plan(): { steps: TopicStep[]; unclaimed: string[] } {
    const { store, rules } = this.#read;
    for (const entry of cachedMemberVectors(store, this.#missing)) this.#vectors.set(...entry);
    if (this.#vectors.size < this.members.length) throw new Error(INPUT_CHANGED);
    const owners = new Map(
      this.#history.topics.flatMap(({ nodeId, keys }) => keys.map((key) => [key, nodeId] as const)),
    );
    const groups = groupsOf(this.members, this.#vectors, rules.minConfidence, owners);
    const plan = (this.#plan = planTier(groups, this.#history, rules));
    plan.topics.push(...this.#stranded);
    const steps = plan.topics.map(({ nodeId, isNew, members }) => {
      const state = this.#read.stateOf(nodeId);
      const isSame = state?.fingerprint === semanticTopicFingerprint(members);
      return {
        isNew,
        size: members.length,
        isUnchanged: !isNew && isSame && state.mature === true,
      };
    });
    return { steps, unclaimed: plan.unclaimed };
  }

  /** The topic of a step, all but its name. */
  topic(step: number): Omit<SemanticTopic, "name" | "description"> {
    const { isNew: _isNew, ...topic } = this.#plan!.topics[step]!;
    return {
      ...topic,
      tier: this.#history.tier,
      embeddingModelRevision: EMBEDDING_REVISION,
      now: this.#read.rules.now,
      quality: qualityOf(this.#read, topic.members),
    };
  }

  /** The list of candidates as JSON, once the topics of these ids are written; null when it is stored already. */
  candidates(written: readonly string[]): string | null {
    const isWritten = new Set(written);
    const { candidates } = this.#plan!;
    for (const candidate of candidates) candidate.materialized ||= isWritten.has(candidate.nodeId);
    const text = JSON.stringify(candidates);
    const stored = this.#read.store.settings.getJson(`${CANDIDATES}${this.#history.tier}`);
    return text === stored ? null : text;
  }
}

/** The members of tier 1. */
function liveTopics(read: HierarchyRead): SemanticMember[] {
  const live = read.topicIds().filter((topicId) => {
    const state = read.stateOf(topicId);
    return state?.tier === 2 && !state.dissolved;
  });
  return read.readable(live.map(nodeRef)).toSorted(byMemberKey);
}

/** A topic that the user has hidden or restricted itself is not stranded. */
function isStranded(read: HierarchyRead, topicId: string): boolean {
  const node = read.store.graph.getNode(topicId);
  return node !== null && !read.node(topicId) && buildNodeHit(read.context, node, false).allowed;
}

function qualityOf({ store, rules }: HierarchyRead, members: SemanticMember[]): TopicQuality {
  const edges = store.graph.listActiveEndsAmong(idsOf(members.map(({ ref }) => ref)));
  const pairs = new Set(
    edges
      .filter((edge) => edge.relation !== "member_of_cluster" && edge.fromNodeId !== edge.toNodeId)
      .map(({ fromNodeId, toNodeId }) => pairKeyOf(fromNodeId, toNodeId)),
  );
  const size = members.length;
  return {
    memberCount: size,
    internalEdgeCount: pairs.size,
    density: size > 1 ? (2 * pairs.size) / (size * (size - 1)) : 0,
    densityThreshold: null,
    evaluatedAt: rules.now,
  };
}
