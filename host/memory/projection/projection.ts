import type {
  Assertion,
  ContributionRecord,
  EvidenceRecord,
  MemoryEventRecord,
  NodeRecord,
} from "#store";
import type {
  AssertedBy,
  AttributionBasis,
  CandidateReason,
  ContributionOrigin,
  EvidenceLevel,
  LifecycleStatus,
  Stance,
  VerificationStatus,
} from "#vocabulary";

/** What a memory's current view is computed from. */
export type ProjectionInput = {
  /** All of them, in any status. */
  contributions: readonly ContributionRecord[];
  /** Only what is active counts. */
  evidence: readonly EvidenceRecord[];
  /** The present row, or null for a new memory. */
  existing: Pick<
    NodeRecord | MemoryEventRecord,
    "lifecycleStatus" | "verificationStatus" | "userLockedFields"
  > | null;
};

/** One contribution as it holds now, with the user's corrections of its holder applied. */
export type ProjectedClaim = {
  contribId: string;
  assetClass: Assertion["assetClass"];
  kind: Assertion["kind"];
  origin: ContributionOrigin;
  sourceId: string | null;
  runId: string | null;
  occurredAt: string | null;
  assertedBy: AssertedBy;
  assertedName: string | null;
  assertedEntityId: string | null;
  attributionBasis: AttributionBasis;
  stance: Stance;
  evidenceLevel: EvidenceLevel;
  provisional: boolean;
  description: string;
  /** Its active evidence. */
  evidenceIds: string[];
  /** Whether some of that evidence carries the claim. */
  hasMatched: boolean;
  createdAt: string;
  validFrom: string | null;
  validTo: string | null;
  /** The user has put it in other words since, or no longer thinks so. */
  isOutdated: boolean;
  /** The correction, inference or classification that decided whose claim it is; absent when none did. */
  attributionAudit?: unknown;
};

/** The values of a memory; one that no contribution gives is absent. */
export type ProjectedFields = Omit<Assertion, "fields" | "claimedEvidenceLevel"> &
  Required<Pick<Assertion, "aboutEntityIds" | "sourceEventIds">>;

/** A memory as its contributions and their evidence make it. */
export type Projection = {
  fields: ProjectedFields;
  lifecycleStatus: LifecycleStatus;
  candidateReason: CandidateReason | null;
  verificationStatus: VerificationStatus;
  /** The fields that only the user changes. */
  userLockedFields: string[];
  /** Whether everything that supports the memory comes from runs that have not finished. */
  provisional: boolean;
  claims: ProjectedClaim[];
  derivedFromContribs: string[];
  sourceIds: string[];
  /** The text by which full-text search finds a node. */
  indexText: string;
  evidenceIds: string[];
};
