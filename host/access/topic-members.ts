import type { SqliteStoreImpl } from "#store";

/** A member of a topic. */
export type MemberRef = { kind: "node" | "event"; id: string };

/** The setting that holds a topic's state. */
export const TOPIC_STATE_PREFIX = "graph-growth:topic:";

/** The part of a topic's state that says who belongs to it. */
type Membership = { dissolved?: boolean; memberRefs?: MemberRef[]; memberIds?: string[] };

/** The members of a topic, whoever may see them. */
export function getTopicMembers(store: SqliteStoreImpl, topicId: string): MemberRef[] {
  const state = store.settings.get(`${TOPIC_STATE_PREFIX}${topicId}`) as Membership | null;
  if (state?.dissolved) return [];
  const members =
    state?.memberRefs ?? (state?.memberIds ?? linkedMembers(store, topicId)).map(toNodeRef);
  const valid = members.filter(({ kind, id }) => id && (kind === "node" || kind === "event"));
  return [...new Map(valid.map((member) => [`${member.kind}:${member.id}`, member])).values()];
}

function linkedMembers(store: SqliteStoreImpl, topicId: string): string[] {
  return store.graph
    .listEdges(topicId)
    .filter(({ relation, toNodeId }) => relation === "member_of_cluster" && toNodeId === topicId)
    .map(({ fromNodeId }) => fromNodeId);
}

function toNodeRef(id: string): MemberRef {
  return { kind: "node", id };
}
