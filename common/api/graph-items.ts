import { z } from "zod";
import {
  AssetClass,
  CallState,
  EvidenceLevel,
  LifecycleStatus,
  OpinionState,
  Relation,
  Scope,
  SensitiveCategory,
} from "#vocabulary";

const Count = z.int().min(0);

/** "knowledge": knowledge and opinions in their topics; "relations": entities around the user. */
export const GraphView = z.enum(["knowledge", "relations"]);
export type GraphView = z.infer<typeof GraphView>;

/** How much the user's material deals with an entity. */
export const EntityAttention = z.object({
  score: z.number().min(0),
  lastAt: z.string().nullable(),
  eventCount: Count,
  mentionCount: Count.default(0),
  lastMentionAt: z.string().nullable().default(null),
  isFamily: z.boolean().default(false),
  familyEvidenceIds: z.array(z.string()).default([]),
});
export type EntityAttention = z.infer<typeof EntityAttention>;

const ReviewStatus = z.enum(["active", "removed", "pending", "confirmed", "rejected"]);

/** A link between two nodes that an agent's answer proposed. */
export const DiscoveryItem = z.object({
  proposalId: z.string(),
  /** The smaller id first. */
  fromNodeId: z.string(),
  toNodeId: z.string(),
  relation: z.enum(["supports", "contradicts", "related_to"]),
  reason: z.string(),
  confidence: z.number().min(0).max(1),
  status: ReviewStatus,
  sessionId: z.string(),
  runId: z.string(),
  messageId: z.string(),
  /** The passage of the answer that states the link. */
  answerQuote: z.string(),
  /** Evidence of both nodes that the answer cites. */
  evidenceIds: z.array(z.string()),
  createdAt: z.string(),
  decidedAt: z.string().nullable(),
  edgeId: z.string().nullable(),
});
export type DiscoveryItem = z.infer<typeof DiscoveryItem>;

export const GraphNode = z.object({
  nodeId: z.string(),
  assetClass: z.enum(AssetClass),
  kind: z.string(),
  /** What people are shown: fact, knowledge, cognition, entity or structure. */
  nodeKind: z.string(),
  name: z.string(),
  description: z.string(),
  displayFamily: z.enum(["fact", "opinion", "entity", "topic"]).default("fact"),
  /** Whose opinion it is; null for what is none. */
  opinionState: z.enum(OpinionState).nullable().default(null),
  /** Edges of the view at this node, without proposals and attention. */
  degree: Count.default(0),
  /** Of entities in the relations view, except the user's own node. */
  attention: EntityAttention.nullable().default(null),
  /** The concept that a claim or cognition hangs on. */
  anchorId: z.string().nullable(),
  domain: z.string(),
  callState: z.enum(CallState),
  lifecycleStatus: z.enum(LifecycleStatus),
  /** How often the memory was used; its heat in the drawing follows from that. */
  contactCount: z.int(),
  usefulCount: z.int(),
  lastContact: z.string().nullable(),
  evidenceLevel: z.enum(EvidenceLevel),
  /** Which categories apply, so that the window can mask the node; never what was said. */
  sensitiveCategories: z.array(z.enum(SensitiveCategory)),
  scope: Scope,
  tags: z.array(z.string()),
  /** Of topics only. */
  cluster: z
    .object({
      tier: z.enum(["root", "mid"]),
      memberCount: z.int(),
      sourceCount: z.int(),
      composition: z
        .object({
          fact: z.int(),
          unassigned: z.int(),
          other: z.int(),
          self: z.int(),
          memory: z.int(),
        })
        .nullable()
        .default(null),
    })
    .nullable()
    .default(null),
});
export type GraphNode = z.infer<typeof GraphNode>;

export const GraphEdge = z.object({
  /** One version of a relation; `relationId` is shared by all of them. */
  edgeId: z.string(),
  relationId: z.string(),
  version: z.int(),
  fromNodeId: z.string(),
  toNodeId: z.string(),
  relation: z.enum(Relation),
  weight: z.number().nullable(),
  evidenceLevel: z.enum(EvidenceLevel).nullable(),
  /** Still to be verified. */
  candidate: z.boolean().default(false),
  /** Found by the graph itself or by an answer, not stated in a record. */
  inferred: z.boolean().default(false),
  family: z
    .enum([
      "semantic",
      "citation",
      "provenance",
      "parent",
      "aggregate",
      "objective",
      "attention",
      "discovery",
    ])
    .default("semantic"),
  reviewStatus: ReviewStatus.nullable().default(null),
  /** The model's reason for a link that it found. */
  reason: z.string().default(""),
  discoveryId: z.string().nullable().default(null),
  discovery: DiscoveryItem.nullable().default(null),
});
export type GraphEdge = z.infer<typeof GraphEdge>;

/** A memory drawn as a small dot beside the nodes it hangs on. */
export const GraphMemoryDot = z.object({
  eventId: z.string(),
  title: z.string(),
  occurredAt: z.string().nullable(),
  timeStatus: z.string(),
  relatedNodeIds: z.array(z.string()),
});
export type GraphMemoryDot = z.infer<typeof GraphMemoryDot>;
