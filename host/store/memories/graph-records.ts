import type {
  AssertedBy,
  AssetClass,
  AttributionBasis,
  CallPolicy,
  CallState,
  CandidateReason,
  EdgeStatus,
  EvidenceLevel,
  KnowledgeState,
  LifecycleStatus,
  Relation,
  ResolutionState,
  Scope,
  SensitiveCategory,
  Stance,
  VerificationStatus,
  Visibility,
} from "#vocabulary";
import { parseJson } from "../sql/columns.ts";
import { flag, json, orElse, plain, recordTable } from "../sql/record-table.ts";

/** The current row of a memory that is not a dated event; computed from its contributions. */
export type NodeRecord = {
  nodeId: string;
  assetClass: AssetClass;
  /** One of the kinds of its class. */
  kind: string;
  name: string;
  description: string;
  /** The concept on which a claim or a cognition hangs. */
  anchorId: string | null;
  assertedBy: AssertedBy;
  assertedName: string | null;
  assertedEntityId: string | null;
  attributionBasis: AttributionBasis;
  aboutEntityIds: string[];
  sourceEventIds: string[];
  stance: Stance;
  evidenceLevel: EvidenceLevel;
  verificationStatus: VerificationStatus;
  lifecycleStatus: LifecycleStatus;
  candidateReason: CandidateReason | null;
  userLockedFields: string[];
  provisional: boolean;
  /** The library revision that last projected the node. */
  revision: number;
  currentVersionId: string | null;
  callState: CallState;
  callPolicy: CallPolicy;
  sensitiveCategories: SensitiveCategory[];
  supersededBy: string | null;
  visibility: Visibility;
  scope: Scope;
  aliases: string[];
  contactCount: number;
  usefulCount: number;
  firstContact: string | null;
  lastContact: string | null;
  /** For claims only. */
  knowledgeState: KnowledgeState | null;
  /** For questions only. */
  resolutionState: ResolutionState | null;
  resolvedBy: string | null;
  voiceprintRef: string | null;
  domain: string;
  searchText: string;
  createdAt: string;
  updatedAt: string;
};

type NodeFieldsWithDefault =
  | "assertedEntityId"
  | "attributionBasis"
  | "aboutEntityIds"
  | "sourceEventIds";

/** A node as it is written: what nobody has settled yet may be left out. */
export type NodeInput = Omit<NodeRecord, NodeFieldsWithDefault> &
  Partial<Pick<NodeRecord, NodeFieldsWithDefault>>;

/** One version of a relation between two nodes. */
export type EdgeRecord = {
  edgeId: string;
  /** The same in every version of the relation. */
  relationId: string;
  version: number;
  supersedes: string | null;
  status: EdgeStatus;
  candidateReason: CandidateReason | null;
  provisional: boolean;
  revision: number;
  currentVersionId: string | null;
  fromNodeId: string;
  toNodeId: string;
  relation: Relation;
  scope: Scope;
  validFrom: string | null;
  validTo: string | null;
  /** From 0 to 1. */
  weight: number | null;
  evidenceLevel: EvidenceLevel | null;
  callPolicy: CallPolicy;
  createdAt: string;
  updatedAt: string;
};

/** What is needed of an edge to follow it. */
export type EdgeEndsRecord = Pick<
  EdgeRecord,
  "edgeId" | "fromNodeId" | "toNodeId" | "relation" | "status" | "callPolicy"
>;

export type KnownName = { nodeId: string; name: string; aliases: string[]; kind: string };

export type KnownNameRow = Omit<KnownName, "aliases"> & { aliases: string };

/** The columns of a `KnownNameRow`. */
export const KNOWN_NAME = "node_id AS nodeId, name, aliases, kind";

export function toKnownName({ nodeId, name, aliases, kind }: KnownNameRow): KnownName {
  return { nodeId, name, aliases: parseJson<string[]>(aliases, []), kind };
}

/** One entry of the audit trail of writes on the graph's side. */
export type GraphAuditEvent = {
  sourceId?: string | null;
  uploadId?: string | null;
  eventType: string;
  payload: unknown;
  createdAt: string;
};

export const NODES = recordTable<NodeRecord, NodeInput>("graph_nodes", "nodeId", {
  nodeId: plain,
  assetClass: plain,
  kind: plain,
  name: plain,
  description: plain,
  anchorId: plain,
  assertedBy: plain,
  assertedName: plain,
  assertedEntityId: plain,
  attributionBasis: orElse("unknown"),
  aboutEntityIds: json([]),
  sourceEventIds: json([]),
  stance: plain,
  evidenceLevel: plain,
  verificationStatus: plain,
  lifecycleStatus: plain,
  candidateReason: plain,
  userLockedFields: json([]),
  provisional: flag,
  revision: plain,
  currentVersionId: plain,
  callState: plain,
  callPolicy: plain,
  sensitiveCategories: json([]),
  supersededBy: plain,
  visibility: plain,
  scope: json({ level: "task" }),
  aliases: json([]),
  contactCount: plain,
  usefulCount: plain,
  firstContact: plain,
  lastContact: plain,
  knowledgeState: plain,
  resolutionState: plain,
  resolvedBy: plain,
  voiceprintRef: plain,
  domain: plain,
  searchText: plain,
  createdAt: plain,
  updatedAt: plain,
});

export const EDGES = recordTable<EdgeRecord>("graph_edges", "edgeId", {
  edgeId: plain,
  relationId: plain,
  version: plain,
  supersedes: plain,
  status: plain,
  candidateReason: plain,
  provisional: flag,
  revision: plain,
  currentVersionId: plain,
  fromNodeId: plain,
  toNodeId: plain,
  relation: plain,
  scope: json({ level: "task" }),
  validFrom: plain,
  validTo: plain,
  weight: plain,
  evidenceLevel: plain,
  callPolicy: plain,
  createdAt: plain,
  updatedAt: plain,
});
