import type {
  ActionStatus,
  AssertedBy,
  AttributionBasis,
  CallPolicy,
  CandidateReason,
  EvidenceLevel,
  LifecycleStatus,
  MemoryEventType,
  Scope,
  SensitiveCategory,
  Stance,
  SubjectKind,
  TimePrecision,
  TimeStatus,
  VerificationStatus,
  Visibility,
} from "#vocabulary";
import { flag, json, orElse, plain, recordTable } from "../sql/record-table.ts";

/** A source that currently supports an event. */
export type EventSourceRef = { refKind: "source"; sourceId: string; chunkId: string | null };

/** The current row of a dated memory; computed from its contributions. */
export type MemoryEventRecord = {
  eventId: string;
  subjectKind: SubjectKind;
  /** The entity whose event it is, when it is an entity's. */
  subjectId: string | null;
  eventType: MemoryEventType;
  title: string;
  body: string;
  /** A year, a month, a date or a time, as precise as the material was; never the capture time. */
  occurredAt: string | null;
  capturedAt: string;
  /** For an action: when it was set up. */
  proposedAt: string | null;
  /** Only events that lasted have a start and, once they are over, an end. */
  validFrom: string | null;
  validTo: string | null;
  timePrecision: TimePrecision;
  timeStatus: TimeStatus;
  dueAt: string | null;
  actionStatus: ActionStatus | null;
  participants: string[];
  projectId: string | null;
  ownerId: string | null;
  entityId: string | null;
  fromState: string | null;
  toState: string | null;
  assertedBy: AssertedBy;
  assertedName: string | null;
  assertedEntityId: string | null;
  attributionBasis: AttributionBasis;
  stance: Stance;
  evidenceLevel: EvidenceLevel;
  verificationStatus: VerificationStatus;
  lifecycleStatus: LifecycleStatus;
  candidateReason: CandidateReason | null;
  userLockedFields: string[];
  provisional: boolean;
  /** The library revision that last projected the event. */
  revision: number;
  currentVersionId: string | null;
  scope: Scope;
  sourceRefs: EventSourceRef[];
  sensitiveCategories: SensitiveCategory[];
  callPolicy: CallPolicy;
  supersedesId: string | null;
  visibility: Visibility;
  createdAt: string;
  updatedAt: string;
};

type EventFieldsWithDefault = "subjectKind" | "subjectId" | "assertedEntityId" | "attributionBasis";

/** An event as it is written: what nobody has settled yet may be left out. */
export type MemoryEventInput = Omit<MemoryEventRecord, EventFieldsWithDefault> &
  Partial<Pick<MemoryEventRecord, EventFieldsWithDefault>>;

export const EVENTS = recordTable<MemoryEventRecord, MemoryEventInput>("memory_events", "eventId", {
  eventId: plain,
  subjectKind: orElse("unknown"),
  subjectId: plain,
  eventType: plain,
  title: plain,
  body: plain,
  occurredAt: plain,
  capturedAt: plain,
  proposedAt: plain,
  validFrom: plain,
  validTo: plain,
  timePrecision: plain,
  timeStatus: plain,
  dueAt: plain,
  actionStatus: plain,
  participants: json([]),
  projectId: plain,
  ownerId: plain,
  entityId: plain,
  fromState: plain,
  toState: plain,
  assertedBy: plain,
  assertedName: plain,
  assertedEntityId: plain,
  attributionBasis: orElse("unknown"),
  stance: plain,
  evidenceLevel: plain,
  verificationStatus: plain,
  lifecycleStatus: plain,
  candidateReason: plain,
  userLockedFields: json([]),
  provisional: flag,
  revision: plain,
  currentVersionId: plain,
  scope: json({ level: "task" }),
  sourceRefs: json([]),
  sensitiveCategories: json([]),
  callPolicy: plain,
  supersedesId: plain,
  visibility: plain,
  createdAt: plain,
  updatedAt: plain,
});
