import { z } from "zod";
import {
  AssertedBy,
  AssetClass,
  AttributionBasis,
  CandidateReason,
  ContributionOrigin,
  DictionaryEntryType,
  EvidenceKind,
  EvidenceLevel,
  LifecycleStatus,
  MatchStatus,
  MemoryEventType,
  OpinionState,
  RecallPurpose,
  Relation,
  RunKind,
  RunStatus,
  Scope,
  SpeakerRole,
  Stance,
  SubjectKind,
  TextOrigin,
  TimePrecision,
  VerificationStatus,
} from "#vocabulary";

// The shapes in which models receive memories. They travel as JSON to agents and the window, so the
// names of their fields are a wire format. Who says it, the stance, how plainly the source says it,
// whether the user confirmed it and whether it may be used are five fields, never derived from
// each other.

const text = z.string();
const optionalText = z.string().nullable();
const absentText = optionalText.default(null);

/** One piece of evidence; answers cite it as `[[ev:<evidenceId>]]`. */
export const EvidenceView = z.object({
  evidenceId: text,
  /** The record is gone: the quote points at no readable text any more. */
  sourceDeleted: z.boolean().default(false),
  kind: z.enum(EvidenceKind),
  sourceId: optionalText,
  sourceTitle: optionalText,
  contentVersion: z.int().nullable(),
  chunkId: optionalText,
  /** Half-open range of the quote in the chunk's text, in UTF-16 units. */
  span: z.tuple([z.int(), z.int()]).nullable(),
  quote: optionalText,
  matchStatus: z.enum(MatchStatus),
  speakerRole: z.enum(SpeakerRole).nullable(),
  /** The user's operation that a "ui_action" refers to. */
  snapshotId: optionalText,
});
export type EvidenceView = z.infer<typeof EvidenceView>;

/** One assertion: who said what in which material. */
export const ClaimView = z.object({
  contribId: text,
  origin: z.enum(ContributionOrigin),
  sourceId: optionalText,
  sourceTitle: optionalText,
  occurredAt: optionalText,
  assertedBy: z.enum(AssertedBy),
  assertedName: optionalText,
  assertedEntityId: absentText,
  attributionBasis: z.enum(AttributionBasis).default("unknown"),
  opinionState: z.enum(OpinionState).nullable().default(null),
  stance: z.enum(Stance),
  evidenceLevel: z.enum(EvidenceLevel),
  /** The run that produced it has not finished. */
  provisional: z.boolean(),
  description: text,
  /** The evidence of exactly this claim. */
  evidenceIds: z.array(text),
  validFrom: absentText,
  /** Null: still in force. */
  validTo: absentText,
  attributionAudit: z.record(text, z.unknown()).optional(),
});
export type ClaimView = z.infer<typeof ClaimView>;

const memoryFields = {
  id: text,
  /** The library's revision at the time of the hit. */
  memoryRevision: z.int(),
  provisional: z.boolean(),
  text,
  lifecycleStatus: z.enum(LifecycleStatus),
  candidateReason: z.enum(CandidateReason).nullable(),
  scope: Scope,
  evidence: z.array(EvidenceView),
};

/** A node of the graph with one claim for each assertion in force. */
export const NodeHit = z.object({
  type: z.literal("node"),
  ...memoryFields,
  name: text,
  assetClass: z.enum(AssetClass),
  kind: text,
  domain: text,
  description: text,
  aliases: z.array(text),
  assertedBy: z.enum(AssertedBy),
  assertedName: optionalText,
  assertedEntityId: absentText,
  attributionBasis: z.enum(AttributionBasis).default("unknown"),
  opinionState: z.enum(OpinionState).nullable().default(null),
  stance: z.enum(Stance),
  evidenceLevel: z.enum(EvidenceLevel),
  verificationStatus: z.enum(VerificationStatus),
  claims: z.array(ClaimView),
});
export type NodeHit = z.infer<typeof NodeHit>;

/** An event of the timeline. */
export const EventHit = z.object({
  type: z.literal("event"),
  ...memoryFields,
  title: text,
  eventType: z.enum(MemoryEventType),
  /** Null when the material gives no time; the time of recording never stands in. */
  occurredAt: optionalText,
  timePrecision: z.enum(TimePrecision),
  subjectKind: z.enum(SubjectKind).default("unknown"),
  subjectId: absentText,
  assertedBy: z.enum(AssertedBy),
  assertedName: optionalText,
  stance: z.enum(Stance),
  evidenceLevel: z.enum(EvidenceLevel),
  verificationStatus: z.enum(VerificationStatus),
  claims: z.array(ClaimView),
});
export type EventHit = z.infer<typeof EventHit>;

/** A verbatim passage, also of records that were never extracted. */
export const ChunkHit = z.object({
  type: z.literal("chunk"),
  id: text,
  memoryRevision: z.int(),
  provisional: z.boolean(),
  text,
  /** The id again, as evidence names it. */
  chunkId: text,
  sourceId: optionalText,
  sourceTitle: optionalText,
  contentVersion: z.int(),
  speakerRole: z.enum(SpeakerRole),
  textOrigin: z.enum(TextOrigin),
  /** Anything but "done": the record is not organised yet. */
  sourceExtractStatus: z.enum(RunStatus).nullable(),
});
export type ChunkHit = z.infer<typeof ChunkHit>;

export const MemoryHit = z.discriminatedUnion("type", [NodeHit, EventHit, ChunkHit]);
export type MemoryHit = z.infer<typeof MemoryHit>;

export const RecallScope = ["all", "assets", "verbatim", "events"] as const;
export type RecallScope = (typeof RecallScope)[number];

export const RecallFormat = ["hits", "context"] as const;
export type RecallFormat = (typeof RecallFormat)[number];

export const RecallFilters = z.object({
  sourceIds: z.array(text).optional().describe("只查这些记录。"),
  domains: z.array(text).optional().describe("只查这些认知领域。"),
  projects: z.array(text).optional().describe("只查这些项目。"),
  speakers: z.array(text).optional().describe("只查这些人说的话；内容里提到他们不算。"),
  occurredFrom: text.optional().describe("所记之事发生的时间下限，ISO 日期。"),
  occurredTo: text.optional().describe("所记之事发生的时间上限，ISO 日期。"),
});
export type RecallFilters = z.infer<typeof RecallFilters>;

/** What a recall covered: a cut, filtered or empty result doesn't prove that the library has nothing. */
export const RecallMeta = z.object({
  purpose: z.enum(RecallPurpose),
  scope: z.enum(RecallScope),
  filtersApplied: z.array(z.enum(["sourceIds", "domains", "projects", "speakers", "occurred"])),
  libraryId: text,
  revision: z.int(),
  /** Of what has to do with the question's words or meaning. Events that only share its time may follow it. */
  status: z.enum(["ok", "truncated", "empty"]),
  coverage: z.object({
    candidatesScanned: z.int(),
    pagesRead: z.int(),
    scanBudgetExhausted: z.boolean(),
    /** Rules that removed candidates, sorted; they never tell whether a restricted hit exists. */
    policyApplied: z.array(text),
    unfinishedSourcesInScope: z.int(),
    partialTablesInScope: z.int(),
    semantic: z.boolean(),
    semanticStatus: z.enum(["ready", "indexing", "unavailable"]).optional(),
  }),
  notes: z.array(text),
});
export type RecallMeta = z.infer<typeof RecallMeta>;

/** A neighbour of a node; "out" leads from the node that was read to the neighbour. */
export const RelatedNode = z.object({
  nodeId: text,
  /** Of the relation itself, by which it can be corrected. */
  edgeId: text,
  name: text,
  assetClass: z.enum(AssetClass),
  kind: text,
  relation: z.enum(Relation),
  direction: z.enum(["out", "in"]),
});
export type RelatedNode = z.infer<typeof RelatedNode>;

export const DictionaryEntryView = z.object({
  entryId: text,
  term: text,
  entryType: z.enum(DictionaryEntryType),
  /** Empty: everywhere. */
  scopeDomain: text,
  targetNodeId: optionalText,
  targetName: optionalText,
  exampleSpan: text,
});
export type DictionaryEntryView = z.infer<typeof DictionaryEntryView>;

export const IngestRunView = z.object({
  runId: text,
  sourceId: text,
  sourceTitle: optionalText,
  status: z.enum(RunStatus),
  kind: z.enum(RunKind),
  attempt: z.int(),
  windows: z.object({ done: z.int(), failed: z.int(), total: z.int() }),
  error: optionalText,
  createdAt: text,
  finishedAt: optionalText,
});
export type IngestRunView = z.infer<typeof IngestRunView>;
