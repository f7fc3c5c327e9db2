import { getTopicMembers } from "#access";
import { DEFAULT_SCOPE, GROWTH_RULES_VERSION, withMemoryTx } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { shorten, shortenTitle } from "#text";
import { insertGrowthContribution, type StructureAudit } from "../growth-write.ts";
import { derivedId } from "../hash.ts";
import { retireContributions } from "../reject-inference.ts";
import { semanticTopicFingerprint, sourceCountOf } from "../semantic-members.ts";
import type { Composition, SemanticMember } from "../semantic-members.ts";
import { insertMembership, retireMembership } from "./memberships.ts";
import type { Tier } from "./rules.ts";
import {
  emptyComposition,
  navKindOf,
  storeClusterState,
  storeTopicState,
  topicState,
  type TopicComposition,
  type TopicQuality,
} from "./topic-state.ts";
import { idsOf } from "../member-refs.ts";

export type SemanticTopic = {
  /** Of the topic that these members continue, or a new id. */
  nodeId: string;
  tier: Tier;
  name: string;
  description: string;
  members: SemanticMember[];
  stableSince: string;
  cosineSimilarity: number;
  embeddingModelRevision: string;
  now: string;
  quality?: TopicQuality;
};

/** Writes a topic with its members in one transaction. A name that the user gave it stays. */
export function materializeSemanticTopic(store: SqliteStoreImpl, topic: SemanticTopic): void {
  const { nodeId, tier, members, now, cosineSimilarity, embeddingModelRevision, quality } = topic;
  const old = topicState(store, nodeId);
  const fingerprint = semanticTopicFingerprint(members);
  if (old?.fingerprint === fingerprint && old.mature && !old.dissolved) return;
  const audit: StructureAudit = {
    kind: "hierarchy",
    operationId: derivedId("semantic", [nodeId, fingerprint]),
    rulesVersion: GROWTH_RULES_VERSION,
    inputRefs: inputsOf(members),
    createdAt: now,
  };
  const { nodeIds: memberIds, contribIds, evidenceIds } = audit.inputRefs;
  if (contribIds.length === 0 || evidenceIds.length === 0)
    throw new Error("topic_without_evidence");

  withMemoryTx(store, "graph-growth:semantic-topic", (changes) => {
    retireContributions(store, automaticContributionsOf(store, nodeId), changes, now);
    const leaving = new Set(idsOf(getTopicMembers(store, nodeId))).difference(new Set(memberIds));
    for (const memberId of leaving) retireMembership(store, memberId, nodeId, changes, now);

    const semanticCluster = { cosineSimilarity, embeddingModelRevision, quality: quality ?? null };
    const assertion = {
      assetClass: "nav" as const,
      kind: navKindOf(tier),
      name: shortenTitle(topic.name, 80),
      description: shorten(topic.description, 2000),
      scope: DEFAULT_SCOPE,
      aliases: [],
      attributes: { semanticCluster },
    };
    insertGrowthContribution(store, "node", nodeId, assertion, audit, changes);
    for (const member of members.filter(({ ref }) => ref.kind === "node")) {
      // A membership names only its own member: with all inputs in each, a topic would grow quadratically.
      const own = { ...audit, kind: "membership", inputRefs: inputsOf([member]) } as const;
      insertMembership(store, member.ref.id, nodeId, own, changes);
    }

    storeTopicState(store, nodeId, {
      tier,
      memberIds,
      memberRefs: members.map(({ ref }) => ref),
      composition: compositionOf(store, members),
      baselineMemberIds: old?.baselineMemberIds ?? memberIds,
      stableSince: topic.stableSince,
      mature: true,
      manual: old?.manual ?? false,
      dissolved: false,
      fingerprint,
      cosineSimilarity,
      embeddingModelRevision,
      ...(quality && { quality }),
    });
    const counts = { memberCount: members.length, sourceCount: sourceCountOf(members) };
    storeClusterState(store, { nodeId, tier, ...counts }, now);
  });
}

/** Ends a topic that the program made. Its node stays, and a later pass may bring it back. */
export function dissolveAutomaticTopic(store: SqliteStoreImpl, topicId: string, at: string): void {
  const state = topicState(store, topicId);
  if (!state || state.manual || state.dissolved) return;
  withMemoryTx(store, "graph-growth:topic-below-floor", (changes) => {
    for (const memberId of idsOf(getTopicMembers(store, topicId))) {
      retireMembership(store, memberId, topicId, changes, at);
    }
    storeTopicState(store, topicId, { ...state, mature: false, dissolved: true });
    changes.add({ nodeIds: [topicId] });
  });
}

/** The ids of the live contributions by which clustering has described a topic. */
function automaticContributionsOf(store: SqliteStoreImpl, topicId: string): string[] {
  return store.contributions
    .listConclusions("node", topicId, ["active", "provisional"])
    .filter(({ assertion }) => assertion.attributes?.graphGrowth)
    .map(({ contribId }) => contribId);
}

function inputsOf(members: readonly SemanticMember[]): StructureAudit["inputRefs"] {
  const refs = members.map(({ ref }) => ref);
  return {
    nodeIds: idsOf(refs),
    eventIds: idsOf(refs, "event"),
    contribIds: [...new Set(members.flatMap(({ contribIds }) => contribIds))],
    evidenceIds: [...new Set(members.flatMap(({ evidenceIds }) => evidenceIds))],
  };
}

/** A member that is a topic counts as what it holds. */
function compositionOf(store: SqliteStoreImpl, members: SemanticMember[]): TopicComposition {
  const sum = emptyComposition();
  for (const { ref, isTopic, composition } of members) {
    const parts = (isTopic && topicState(store, ref.id)?.composition) || { [composition]: 1 };
    for (const [part, count] of Object.entries(parts)) sum[part as Composition] += count;
  }
  return sum;
}
