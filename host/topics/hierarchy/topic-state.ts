import { TOPIC_STATE_PREFIX, type MemberRef } from "#access";
import type { SqliteStoreImpl } from "#store";
import { isObject } from "#text";
import type { Composition } from "../semantic-members.ts";
import type { Tier } from "./rules.ts";

export type TopicComposition = Record<Composition, number>;

/** How closely a topic's members are linked among themselves. */
export type TopicQuality = {
  memberCount: number;
  internalEdgeCount: number;
  density: number;
  densityThreshold: null;
  evaluatedAt: string;
};

export type TopicState = {
  tier: Tier;
  /** The members that are nodes. */
  memberIds: string[];
  /** All members. A topic without this list is kept by its edges alone, and is evaluated when it is read. */
  memberRefs?: MemberRef[];
  /** The members against which change is measured. */
  baselineMemberIds?: string[];
  stableSince: string;
  mature?: boolean;
  /** The user has merged, split or dissolved the topic; clustering leaves it and its members alone. */
  manual?: boolean;
  dissolved?: boolean;
  /** Of the members as they were when the topic was written; empty when it must be written anew. */
  fingerprint: string;
  composition?: TopicComposition;
  /** The smallest similarity of a member to the centre of its group. */
  cosineSimilarity?: number;
  embeddingModelRevision?: string;
  quality?: TopicQuality;
};

export function topicState(store: SqliteStoreImpl, topicId: string): TopicState | null {
  const state = store.settings.get(`${TOPIC_STATE_PREFIX}${topicId}`);
  return isObject(state) ? (state as TopicState) : null;
}

export function storeTopicState(store: SqliteStoreImpl, topicId: string, state: TopicState): void {
  store.settings.set(`${TOPIC_STATE_PREFIX}${topicId}`, state);
}

/** The state of every topic that there ever was, by its id; or only of those in whose state an id stands. */
export function topicStates(store: SqliteStoreImpl, namedId = ""): Map<string, TopicState> {
  const states = new Map<string, TopicState>();
  for (const [key, state] of store.settings.withPrefix(TOPIC_STATE_PREFIX, namedId)) {
    if (isObject(state)) states.set(key.slice(TOPIC_STATE_PREFIX.length), state as TopicState);
  }
  return states;
}

export function emptyComposition(): TopicComposition {
  return { fact: 0, unassigned: 0, other: 0, self: 0, memory: 0 };
}

export function navKindOf(tier: Tier): "root" | "mid" {
  return tier === 1 ? "root" : "mid";
}

/** Keeps the figures that the graph shows on a topic's node. */
export function storeClusterState(
  store: SqliteStoreImpl,
  topic: { nodeId: string; tier: Tier; memberCount: number; sourceCount: number },
  now: string,
): void {
  store.structure.upsertClusterState({
    ...topic,
    tier: navKindOf(topic.tier),
    promotedAt: now,
    frozenUntil: null,
    belowFloorCycles: 0,
    lastEvaluatedAt: now,
  });
}
