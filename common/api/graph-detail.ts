import { z } from "zod";
import { AssetClass, EdgeStatus, Relation, Scope, VerificationStatus } from "#vocabulary";
import { ClaimItem, EvidenceItem, InferenceInfo } from "./claims.ts";
import { GraphEdge, GraphNode } from "./graph-items.ts";

/** Where a node stands in the overview. */
export const ClusterPlace = z.object({
  /** A root names itself; null for a node in no cluster. */
  clusterId: z.string().nullable().default(null),
  /** Steps from the cluster's root; 99 for a node in no cluster. */
  depth: z.int().min(0).default(0),
});

/** An active edge, seen from one of its ends. */
const Neighbor = z.object({
  nodeId: z.string(),
  name: z.string(),
  assetClass: z.enum(AssetClass),
  relation: z.enum(Relation),
  direction: z.enum(["out", "in"]),
  edgeId: z.string().default(""),
  /** Set when the graph itself found the link, which the user may then undo. */
  inference: InferenceInfo.nullable().default(null),
});

export const NodeDetail = GraphNode.extend(ClusterPlace.shape).extend({
  aliases: z.array(z.string()),
  assertedBy: z.string(),
  assertedName: z.string().nullable(),
  stance: z.string(),
  verificationStatus: z.enum(VerificationStatus).default("unverified"),
  candidateReason: z.string().nullable().default(null),
  provisional: z.boolean().default(false),
  /** Fields that the user fixed against later extraction. */
  userLockedFields: z.array(z.string()).default([]),
  callPolicy: z.string().default("normal"),
  revision: z.int().default(0),
  claims: z.array(ClaimItem).default([]),
  evidence: z.array(EvidenceItem),
  knowledgeState: z.string().nullable(),
  resolutionState: z.string().nullable(),
  neighbors: z.array(Neighbor),
  createdAt: z.string(),
  updatedAt: z.string(),
  relatedEvents: z
    .array(z.object({ eventId: z.string(), title: z.string(), occurredAt: z.string().nullable() }))
    .default([]),
  relatedEntities: z
    .array(
      z.object({
        nodeId: z.string(),
        name: z.string(),
        kind: z.string(),
        /** The entity holds a claim, or a claim is about it. */
        role: z.enum(["holder", "about"]),
      }),
    )
    .default([]),
  /** Claims of this node and of those that took its place, oldest first. */
  evolution: z.array(ClaimItem).default([]),
  /** Of topics only. */
  topicMembers: z
    .array(z.object({ kind: z.enum(["node", "event"]), id: z.string(), name: z.string() }))
    .default([]),
});
export type NodeDetail = z.infer<typeof NodeDetail>;

export const RelationHistory = z.object({
  relationId: z.string(),
  versions: z.array(
    GraphEdge.extend({
      status: z.enum(EdgeStatus).exclude(["candidate"]),
      scope: Scope,
      validFrom: z.string().nullable(),
      validTo: z.string().nullable(),
      createdAt: z.string(),
    }),
  ),
});
export type RelationHistory = z.infer<typeof RelationHistory>;
