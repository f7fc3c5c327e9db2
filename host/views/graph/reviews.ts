/*
 * Collects three kinds of open question, namely views without a holder, events with an unknown
 * subject and pending discoveries, and words them as review items. `graphReviews` builds the
 * queue, and `toReview` gives each item an id made of its type and a record id. `openQuestion`
 * takes such an id apart and checks the library again, so a question settled meanwhile is no
 * longer found. Both paths share `unheldViews` and `pendingDiscoveries`, which keeps their idea of
 * "open" the same.
 */
import type { DiscoveryItem, GraphReview } from "#api";
import type { ContributionRecord, MemoryEventRecord, NodeRecord, SqliteStoreImpl } from "#store";
import { listDiscoveries } from "#topics";
import { isContent, opinionStateOf } from "#vocabulary";
import { canApplyToSource, claimsAndEvidence } from "../claims.ts";
import { liveContributions } from "./associations.ts";
import { newestFirst, shown } from "./shown.ts";

/** An open question as it stands in the library, before it is worded for the review queue. */
export type OpenQuestion =
  | { type: "attribution"; node: NodeRecord; claim: ContributionRecord }
  | { type: "subject"; event: MemoryEventRecord }
  | { type: "discovery"; discovery: DiscoveryItem };

/** The first so many of the queue, of the whole library or of one record, and how many there are. */
export function graphReviews(
  store: SqliteStoreImpl,
  { limit, sourceId }: { limit: number; sourceId?: string | undefined },
): { items: GraphReview[]; total: number } {
  // For one source only the nodes it contributed to are examined; otherwise up to 20,000 content
  // nodes are.
  const nodes = sourceId
    ? newestFirst(store.graph.getNodes(store.contributions.nodeIdsOfSource(sourceId)).values())
    : store.graph.listNodes({ assetClass: ["knowledge", "cognition"], limit: 20_000 });
  // The order is part of the result: a small limit shows attributions first and discoveries last.
  // The filter is needed for attributions too, since a node of this source may also hold claims
  // from others.
  const queue = [
    ...unheldViews(store, nodes),
    ...store.memory.unassignedSubjects(1000).map((event) => ({ type: "subject" as const, event })),
    ...pendingDiscoveries(store),
  ].filter((question) => !sourceId || comesFrom(store, question, sourceId));
  // Wording reads claims and evidence, so it is done only for the items returned. `total` counts
  // the whole queue, within the caps on each kind.
  const items = queue.slice(0, limit).map((question) => toReview(store, question));
  return { items, total: queue.length };
}

/** The one item that an id names, if it still waits. */
export function openQuestion(store: SqliteStoreImpl, reviewId: string): OpenQuestion | undefined {
  // The type ends at the first colon, as \w doesn't match one: "subject:a:b" gives the type
  // "subject" and the id "a:b". Text of another form leaves the type undefined and ends in
  // undefined.
  const [, type, id = ""] = /^(\w+):(.+)$/.exec(reviewId) ?? [];
  if (type === "discovery") {
    return pendingDiscoveries(store).find(({ discovery }) => discovery.proposalId === id);
  }
  if (type === "subject") {
    const event = store.memory.get(id);
    // The event must still be visible and without a known subject, or the question counts as
    // settled.
    return shown(event) && event.subjectKind === "unknown" ? { type, event } : undefined;
  }
  // For an unknown type this is false, so no node is looked up and the search below runs over an
  // empty list.
  const nodeId = type === "attribution" && store.contributions.get(id)?.memoryId;
  const node = nodeId ? store.graph.getNode(nodeId) : null;
  // The node may have several unassigned claims, so the one named is picked by its id. A claim
  // that is no longer live or has found its holder isn't among them.
  return unheldViews(store, node ? [node] : []).find(({ claim }) => claim.contribId === id);
}

function unheldViews(store: SqliteStoreImpl, nodes: NodeRecord[]) {
  // Filtered first so that the contributions of just these nodes are fetched in one call.
  const speaking = nodes.filter((node) => shown(node) && isContent(node));
  const liveOf = liveContributions(
    store,
    speaking.map(({ nodeId }) => nodeId),
  );
  // The question is asked per claim: a node with two unassigned claims gives two entries.
  return speaking.flatMap((node) =>
    liveOf(node.nodeId)
      .filter(({ assertion }) => opinionStateOf(assertion) === "unassigned")
      .map((claim) => ({ type: "attribution" as const, node, claim })),
  );
}

function pendingDiscoveries(store: SqliteStoreImpl) {
  const pending = listDiscoveries(store, { status: "pending", limit: 500 });
  return pending.map((discovery) => ({ type: "discovery" as const, discovery }));
}

/**
 * An attribution is tied to the source of its own claim. The other kinds belong to every source
 * that supplied at least one of their supports, so one question can appear under several sources.
 */
function comesFrom(store: SqliteStoreImpl, question: OpenQuestion, sourceId: string): boolean {
  if (question.type === "attribution") return question.claim.sourceId === sourceId;
  const supports =
    question.type === "subject"
      ? store.contributions.listByMemory("event", question.event.eventId, ["active", "provisional"])
      : question.discovery.evidenceIds.map((evidenceId) => store.evidence.get(evidenceId));
  // Evidence that can't be found any more is skipped by `?.` and matches no source.
  return supports.some((support) => support?.sourceId === sourceId);
}

/**
 * Spread first in each review, so that the fields set after it win. The empty `evidence` array is
 * shared by the reviews that don't replace it and must not be changed in place.
 */
const NOTHING = {
  nodeId: null,
  eventId: null,
  contribId: null,
  sourceId: null,
  sourceTitle: null,
  evidence: [],
  discovery: null,
  canApplyToSource: false,
} satisfies Partial<GraphReview>;

function toReview(store: SqliteStoreImpl, question: OpenQuestion): GraphReview {
  if (question.type === "attribution") return holderReview(store, question.node, question.claim);
  if (question.type === "subject") return subjectReview(store, question.event);
  const { discovery } = question;
  const { proposalId, fromNodeId, toNodeId, reason } = discovery;
  // `nodeId` names only the starting end, while the name shows both. An end that no longer exists
  // leaves its side of the arrow empty.
  return {
    ...NOTHING,
    reviewId: `discovery:${proposalId}`,
    type: "discovery",
    nodeId: fromNodeId,
    name: [fromNodeId, toNodeId].map((id) => store.graph.getNode(id)?.name ?? "").join(" ↔ "),
    description: reason,
    discovery,
  };
}

function holderReview(
  store: SqliteStoreImpl,
  { nodeId, name }: NodeRecord,
  contribution: ContributionRecord,
): GraphReview {
  const { contribId, sourceId, assertion } = contribution;
  const { claims, evidence } = claimsAndEvidence(store, "node", nodeId);
  // The claim as listed is preferred for its wording and source title. If it isn't listed, the
  // description comes from the assertion and the title stays null.
  const claim = claims.find((each) => each.contribId === contribId);
  return {
    ...NOTHING,
    reviewId: `attribution:${contribId}`,
    type: "attribution",
    nodeId,
    contribId,
    name,
    description: claim?.description ?? assertion.description ?? "",
    sourceId,
    sourceTitle: claim?.sourceTitle ?? null,
    evidence: evidence.filter((item) => item.status === "active" && item.contribId === contribId),
    canApplyToSource: canApplyToSource(contribution),
  };
}

function subjectReview(store: SqliteStoreImpl, event: MemoryEventRecord): GraphReview {
  const { eventId, title, body } = event;
  // The first claim stands for the source, and without claims both source fields are null. Unlike
  // in `holderReview`, the evidence isn't narrowed to one claim, because the question concerns the
  // whole event.
  const { claims, evidence } = claimsAndEvidence(store, "event", eventId);
  return {
    ...NOTHING,
    reviewId: `subject:${eventId}`,
    type: "subject",
    eventId,
    name: title,
    description: body,
    sourceId: claims[0]?.sourceId ?? null,
    sourceTitle: claims[0]?.sourceTitle ?? null,
    evidence,
  };
}
