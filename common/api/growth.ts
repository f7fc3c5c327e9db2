import { z } from "zod";
import { ActionStatus, SubjectKind } from "#vocabulary";
import { EvidenceItem } from "./claims.ts";
import { NodeDetail } from "./graph-detail.ts";
import { DiscoveryItem, GraphNode } from "./graph-items.ts";
import { defineRoute, Ok, queryInt } from "./route.ts";
import { TimelineItem } from "./timeline.ts";

/** Something that only the user can settle: whose view a claim is, whose event it is, whether a link holds. */
export const GraphReview = z.object({
  /** The type, a colon, and the id of the contribution, the event or the proposal. */
  reviewId: z.string(),
  type: z.enum(["attribution", "subject", "discovery"]),
  nodeId: z.string().nullable(),
  eventId: z.string().nullable(),
  contribId: z.string().nullable(),
  name: z.string(),
  description: z.string(),
  sourceId: z.string().nullable(),
  sourceTitle: z.string().nullable(),
  evidence: z.array(EvidenceItem),
  discovery: DiscoveryItem.nullable(),
  /** The decision may be remembered for the whole record. */
  canApplyToSource: z.boolean().default(false),
});
export type GraphReview = z.infer<typeof GraphReview>;

export const EntityProfile = z.object({
  entity: NodeDetail,
  /** What the entity holds and what is said about it, except the user's own views. */
  knowledge: z.array(GraphNode),
  /** The user's events that hang on the entity. */
  memories: z.array(TimelineItem),
  /** The user's own views of it. */
  cognitions: z.array(GraphNode),
  relations: NodeDetail.shape.neighbors,
  /** The entity's own events. */
  otherEvents: z.array(TimelineItem),
});
export type EntityProfile = z.infer<typeof EntityProfile>;

const reason = z.string().default("");
const Changed = Ok.extend({ revision: z.int() });

/** Who holds a view. "other" without an entity is the record's author. */
const holder = {
  entityId: z.string().optional(),
  assertedName: z.string().optional(),
  reason,
  applyToSource: z.boolean().default(false),
};

/** The user corrects and grows the graph by hand. */
export const growthRoutes = {
  /** The answer names the edge that carries the decision: after a flip, that of the opposite relation. */
  operateEdge: defineRoute({
    method: "POST",
    path: "/api/graph/edges/:edgeId/operate",
    body: z.object({ operation: z.enum(["remove", "flip", "restore"]), reason }),
    response: Changed.extend({ edgeId: z.string() }),
  }),
  attributeClaim: defineRoute({
    method: "POST",
    path: "/api/graph/nodes/:nodeId/claims/:contribId/attribution",
    body: z.object({ decision: z.enum(["self", "other"]), ...holder }),
    response: Changed,
  }),
  correctEvidence: defineRoute({
    method: "POST",
    path: "/api/memory/evidence/:evidenceId/correct",
    body: z.object({ quote: z.string().trim().min(1).max(4000), reason }),
    response: Changed,
  }),
  /** The answer names the memory that holds the content afterwards, which may be a new one. */
  reclassify: defineRoute({
    method: "POST",
    path: "/api/memory/:kind/:id/reclassify",
    body: z.object({
      targetClass: z.enum(["knowledge", "cognition", "event"]),
      targetKind: z.string().optional(),
      subjectKind: z.enum(SubjectKind).optional(),
      subjectId: z.string().optional(),
      /** Somebody else's statement becomes the user's own view. */
      confirmSelf: z.boolean().default(false),
      reason,
    }),
    response: z.object({ kind: z.enum(["node", "event"]), id: z.string(), revision: z.int() }),
  }),
  entityProfile: defineRoute({
    method: "GET",
    path: "/api/graph/entities/:entityId",
    response: EntityProfile,
  }),
  reviews: defineRoute({
    method: "GET",
    path: "/api/graph/reviews",
    query: z.object({ limit: queryInt(1, 200).default(100), sourceId: z.string().optional() }),
    response: z.object({ items: z.array(GraphReview), total: z.int().min(0) }),
  }),
  /** A link is "confirmed" or "rejected"; the other reviews take "self" or "other". */
  decideReview: defineRoute({
    method: "POST",
    path: "/api/graph/reviews/:reviewId/decide",
    body: z.object({ decision: z.enum(["self", "other", "confirmed", "rejected"]), ...holder }),
    response: Changed,
  }),
  /** Times are a year, a month, a date or a date with a time; null or an empty text clears one. */
  updateEvent: defineRoute({
    method: "POST",
    path: "/api/timeline/:eventId/update",
    body: z.object({
      subjectKind: z.enum(SubjectKind).optional(),
      subjectId: z.string().nullish(),
      occurredAt: z.string().nullish(),
      dueAt: z.string().nullish(),
      actionStatus: z.enum(ActionStatus).optional(),
      reason,
    }),
    response: Changed,
  }),
  /** The answer names the topics that were made, else the one merged into, else the topic itself. */
  operateTopic: defineRoute({
    method: "POST",
    path: "/api/graph/topics/:nodeId/operate",
    body: z.object({
      operation: z.enum(["rename", "merge", "split", "dissolve"]),
      name: z.string().optional(),
      targetId: z.string().optional(),
      /** Those that move to the new topic of a split. */
      memberIds: z.array(z.string()).optional(),
      reason,
    }),
    response: Changed.extend({ nodeIds: z.array(z.string()) }),
  }),
};
