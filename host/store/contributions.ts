import type {
  AssertedBy,
  AssetClass,
  AttributionBasis,
  ContributionOrigin,
  ContributionStatus,
  EvidenceLevel,
  MemoryKind,
  Relation,
  Scope,
  SensitiveCategory,
  Stance,
} from "#vocabulary";
import type { Coverage } from "./source-records.ts";

/** What one contribution says about a memory. A key that is absent says nothing; null says "none". */
export type Assertion = {
  /** The evidence written with it. */
  evidenceIds: string[];
  /** Audits, corrections and other marks that readers test before they trust them. */
  attributes?: Record<string, unknown>;
  /** In a user's contribution: the names of the fields that the user set. */
  fields?: string[];

  name?: string | null;
  kind?: string | null;
  assetClass?: AssetClass | null;
  description?: string | null;
  aliases?: string[];
  stance?: Stance | null;
  assertedBy?: AssertedBy | null;
  assertedName?: string | null;
  assertedEntityId?: string | null;
  attributionBasis?: AttributionBasis | null;
  /** The level that the model claimed, before the quotes were looked up. */
  claimedEvidenceLevel?: EvidenceLevel | null;
  evidenceLevel?: EvidenceLevel | null;
  scope?: Scope | null;
  domain?: string | null;
  anchorId?: string | null;
  aboutEntityIds?: string[];
  sourceEventIds?: string[];
  sensitiveCategories?: SensitiveCategory[];
  knowledgeState?: string | null;
  resolutionState?: string | null;
  supersedesId?: string | null;

  eventType?: string | null;
  subjectKind?: string | null;
  subjectId?: string | null;
  title?: string | null;
  body?: string | null;
  occurredAt?: string | null;
  timePrecision?: string | null;
  timeStatus?: string | null;
  proposedAt?: string | null;
  validFrom?: string | null;
  validTo?: string | null;
  dueAt?: string | null;
  actionStatus?: string | null;
  participants?: string[];
  projectId?: string | null;
  ownerId?: string | null;
  entityId?: string | null;
  fromState?: string | null;
  toState?: string | null;

  fromNodeId?: string | null;
  toNodeId?: string | null;
  relation?: Relation | null;
  weight?: number | null;
};

/** One assertion about one memory; the memory's current row is computed from all of them. */
export type ContributionRecord = {
  contribId: string;
  memoryKind: MemoryKind;
  memoryId: string;
  runId: string | null;
  windowIdx: number | null;
  sourceId: string | null;
  contentVersion: number | null;
  coverage: Coverage;
  origin: ContributionOrigin;
  assertion: Assertion;
  status: ContributionStatus;
  createdAt: string;
  /** The last change of status or assertion. */
  updatedAt: string;
};

/** Names one memory in any of the three tables. */
export type MemoryRef = { memoryKind: MemoryKind; memoryId: string };
