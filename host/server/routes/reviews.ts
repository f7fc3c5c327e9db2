/*
 * Takes the user's decisions on open questions and on single claims. A question is about a
 * discovery, an event's subject or a claim, and its type picks the helper that carries out the
 * decision. Claims can also be attributed directly, without a question, and both ways meet in
 * `attribute`. An entity named in the request goes through `chosenEntity` first, and after the
 * change the answer carries the store's current revision.
 */
import { Hono } from "hono";
import { growthRoutes, type CheckedBody } from "#api";
import { messages } from "#language";
import { confirmAttribution, confirmEventSubject } from "#managing";
import type { ContributionRecord, NodeRecord, SqliteStoreImpl } from "#store";
import { decideDiscovery } from "#topics";
import { canApplyToSource, graphThread, openQuestion, visibleNode } from "#views";
import { opinionStateOf } from "#vocabulary";
import type { RequestState } from "../authentication.ts";
import { finishedJson } from "../finished-json.ts";
import { growthMessages } from "../growth-messages.ts";
import { badRequest, notFound } from "../http-error.ts";
import { mount } from "../mount.ts";

/** The user says whose view a claim is, whose event it is, and whether a link holds. */
export const reviewsApp = new Hono<RequestState>();

/**
 * The direct attribution passes its body to the same helpers, so its fields have to fit this type
 * too.
 */
type Decision = CheckedBody<typeof growthRoutes.decideReview>;

mount(reviewsApp, growthRoutes.reviews, ({ store, query }) =>
  finishedJson(graphThread.ask(store, "reviews", query)),
);

mount(reviewsApp, growthRoutes.attributeClaim, ({ store, params: { nodeId, contribId }, body }) => {
  const text = messages(growthMessages);
  if (!visibleNode(store, nodeId)) throw notFound(text.contentMissing);
  // The search covers only this node's active and provisional contributions, so an id that belongs
  // to another node is answered as missing.
  const claim = store.contributions
    .listByMemory("node", nodeId, ["active", "provisional"])
    .find((each) => each.contribId === contribId);
  if (!claim || !opinionStateOf(claim.assertion)) throw notFound(text.claimMissing);
  const entity = chosenEntity(store, body, text.holderType);
  // The name of a chosen entity replaces the name that was sent; without an entity the sent name
  // stays.
  attribute(store, claim, entity, { ...body, assertedName: entity?.name ?? body.assertedName });
  return { ok: true, revision: store.changes.currentRevision() };
});

mount(reviewsApp, growthRoutes.decideReview, ({ store, params: { reviewId }, body }) => {
  const text = messages(growthMessages);
  const question = openQuestion(store, reviewId);
  if (!question) throw notFound(text.reviewMissing);
  // "self" and "other" say whose something is and fit events and claims; a discovery needs one of
  // the remaining decisions. A mismatch is refused before anything is written: "self" on a
  // discovery is a bad request.
  const namesOwner = body.decision === "self" || body.decision === "other";
  if (question.type === "discovery") {
    if (namesOwner) throw badRequest(text.discoveryDecision);
    const decided = decideDiscovery(store, question.discovery.proposalId, body.decision);
    if (!decided) throw notFound(text.discoveryExpired);
  } else {
    if (!namesOwner) throw badRequest(text.chooseOwner);
    const entity = chosenEntity(store, body, text.chooseEntity);
    if (question.type === "subject") assign(store, question.event.eventId, entity, body);
    else attribute(store, question.claim, entity, body);
  }
  return { ok: true, revision: store.changes.currentRevision() };
});

/**
 * No id means that nobody was chosen, which is allowed here and gives null. An id that is not
 * visible or is no entity is refused with the caller's text.
 */
function chosenEntity(store: SqliteStoreImpl, { entityId }: Decision, refusal: string) {
  if (!entityId) return null;
  const entity = visibleNode(store, entityId);
  if (entity?.assetClass !== "entity") throw badRequest(refusal);
  return entity;
}

function assign(
  store: SqliteStoreImpl,
  eventId: string,
  entity: NodeRecord | null,
  { decision, reason }: Decision,
): void {
  const subjectKind = decision === "self" ? "self" : "entity";
  // A decision other than "self" needs an entity to name as the subject; a claim, in contrast, can
  // do without one.
  if (subjectKind === "entity" && !entity) throw badRequest(messages(growthMessages).eventEntity);
  confirmEventSubject(store, { eventId, subjectKind, subjectId: entity?.nodeId, reason });
}

function attribute(
  store: SqliteStoreImpl,
  claim: ContributionRecord,
  entity: NodeRecord | null,
  { decision, assertedName, applyToSource, reason }: Decision,
): void {
  const text = messages(growthMessages);
  if (entity && entity.kind !== "person" && entity.kind !== "org")
    throw badRequest(text.holderType);
  if (applyToSource && !canApplyToSource(claim)) throw badRequest(text.sourceIdentity);
  // "self" makes the user the holder, with no name or entity. Otherwise an org gives
  // "organization", a person "other_person", and no entity at all "author", together with the name
  // that was sent.
  const ofEntity = entity?.kind === "org" ? "organization" : "other_person";
  confirmAttribution(store, {
    nodeId: claim.memoryId,
    contribId: claim.contribId,
    ...(decision === "self"
      ? { assertedBy: "user" }
      : {
          assertedBy: entity ? ofEntity : "author",
          assertedName,
          assertedEntityId: entity?.nodeId,
        }),
    rememberForSource: applyToSource,
    reason,
  });
}
