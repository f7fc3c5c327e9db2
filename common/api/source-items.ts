import { z } from "zod";
import {
  ActionStatus,
  DocFormat,
  IngestVia,
  MediaType,
  OriginStatus,
  RunStatus,
  SensitiveCategory,
  SubjectKind,
  TitleOrigin,
} from "#vocabulary";
import { CleanEngine } from "./clean-engine.ts";
import { DictionaryCard } from "./dictionary.ts";
import { ExternalClient } from "./external-tools.ts";
import { GraphNode } from "./graph-items.ts";

/** Failures of reading a record that the window shows in their own way. */
export const ExtractFailKindSchema = z.enum(["vision_unsupported", "quality"]);
export type ExtractFailKind = z.infer<typeof ExtractFailKindSchema>;

/** How far a record is read: the state of its latest run. */
export const ExtractStatus = z.enum(RunStatus);
export type ExtractStatus = z.infer<typeof ExtractStatus>;

export const WaitReason = z.enum(["no_model"]);
export type WaitReason = z.infer<typeof WaitReason>;

/** Known while the program runs, never stored. */
export const ConnectionState = z.enum(["online", "waiting_network"]);
export type ConnectionState = z.infer<typeof ConnectionState>;

/** Windows that are read, of all windows of the latest run; null for a run of one. */
const Windows = z.object({ done: z.int(), total: z.int() }).nullable();

/** The coding-agent session that a record was imported from. */
export const CliOriginRef = z.object({
  kind: z.enum(["claude-code", "codex"]),
  cwd: z.string().nullable(),
});
export type CliOriginRef = z.infer<typeof CliOriginRef>;

export const SourceListItem = z.object({
  sourceId: z.string(),
  title: z.string(),
  titleOrigin: z.enum(TitleOrigin),
  originalFilename: z.string().nullable(),
  mediaType: z.enum(MediaType),
  ingestVia: z.enum(IngestVia),
  originStatus: z.enum(OriginStatus),
  capturedAt: z.string(),
  sizeBytes: z.int().nullable(),
  durationSec: z.int().nullable(),
  chunkCount: z.int(),
  tags: z.array(z.string()),
  /** Nodes that this record supports. */
  assetCount: z.int(),
  pendingDictionaryCount: z.int().default(0),
  /** Null when the record was never read to its end, or the last attempt failed. */
  extractedAt: z.string().nullable(),
  extractStatus: ExtractStatus,
  lastError: z.string().nullable().default(null),
  failKind: ExtractFailKindSchema.nullable().default(null),
  waitReason: WaitReason.nullable().default(null),
  connection: ConnectionState.default("online"),
  cliOrigin: CliOriginRef.nullable().default(null),
  /** Of records that an outside tool wrote. */
  externalClient: ExternalClient.optional(),
  /** The latest run, which can be recovered or cancelled. */
  runId: z.string().nullable().default(null),
  windows: Windows.default(null),
});
export type SourceListItem = z.infer<typeof SourceListItem>;

/** What the window polls while a record is read: no text, no nodes. */
export const SourceExtractStatus = z.object({
  sourceId: z.string(),
  title: z.string(),
  mediaType: z.enum(MediaType),
  originalFilename: z.string().nullable(),
  extractStatus: ExtractStatus,
  lastError: z.string().nullable(),
  failKind: ExtractFailKindSchema.nullable().default(null),
  waitReason: WaitReason.nullable().default(null),
  connection: ConnectionState.default("online"),
  /** Recorded with the latest run. */
  engine: CleanEngine.nullable().default(null),
  windows: Windows,
  /** What a record brought; null until it is done. */
  tally: z
    .object({
      knowledge: z.int(),
      cognition: z.int(),
      entity: z.int(),
      memories: z.int(),
      dropped: z.int().default(0),
    })
    .nullable(),
  /** Of tables of which the model saw only the first rows. */
  extractView: z.object({ kind: z.literal("table_head"), rows: z.int() }).nullable(),
  pendingDictionaryCount: z.int(),
  /** The record's open questions about words, 100 at most. */
  dictionary: z.array(DictionaryCard),
});
export type SourceExtractStatus = z.infer<typeof SourceExtractStatus>;

/** One step of a record's processing bar, which always shows them all. */
export const PipelineStep = z.object({
  key: z.enum(["transcribe", "chunk", "extract", "dictionary", "finish"]),
  label: z.string(),
  /** A duration, a count or a state. */
  value: z.string(),
  /** A place in the window. */
  href: z.string().nullable().default(null),
  status: z.enum(["done", "running", "failed", "skipped", "pending"]),
});
export type PipelineStep = z.infer<typeof PipelineStep>;

export const SourceChunk = z.object({
  chunkId: z.string(),
  ordinal: z.int(),
  content: z.string(),
  /** A part of the text was erased for good. */
  redacted: z.boolean(),
  createdAt: z.string().nullable().default(null),
  /** It goes on with what the speaker of the chunk before it says. */
  continuesTurn: z.boolean().default(false),
  /** Where a transcribed turn starts in its recording. */
  offsetMs: z.int().nullable().default(null),
});
export type SourceChunk = z.infer<typeof SourceChunk>;

export const SourceDetail = SourceListItem.extend({
  userTitle: z.string().nullable(),
  generatedTitle: z.string().nullable(),
  titleHistory: z.array(
    z.object({
      from: z.string().nullable(),
      to: z.string(),
      origin: z.enum(TitleOrigin),
      at: z.string(),
    }),
  ),
  mime: z.string().nullable(),
  /** The original can be downloaded and previewed. */
  hasOriginal: z.boolean().default(false),
  contentHash: z.string().nullable(),
  wordCount: z.int().nullable(),
  docFormat: z.enum(DocFormat).nullable(),
  sensitiveFlags: z.array(z.enum(SensitiveCategory)),
  steps: z.array(PipelineStep),
  summary: z.string(),
  recordIntro: z.string().optional(),
  /** Every time the same content came again, and every retry. */
  captures: z.array(
    z.object({ capturedAt: z.string(), ingestVia: z.enum(IngestVia), note: z.string() }),
  ),
  /** The nodes that this record supports. */
  assets: z.array(
    z.object({
      nodeId: z.string(),
      name: z.string(),
      nodeKind: z.string(),
      ...GraphNode.pick({ assetClass: true, kind: true, displayFamily: true }).shape,
      lifecycleStatus: z.string().default("active"),
      candidateReason: z.string().nullable().default(null),
      /** No run that supports the node has finished yet. */
      provisional: z.boolean().default(false),
    }),
  ),
  /** The record's open questions about words, 100 at most. */
  dictionary: z.array(DictionaryCard).default([]),
  memoryEvents: z
    .array(
      z.object({
        eventId: z.string(),
        title: z.string(),
        occurredAt: z.string().nullable(),
        subjectKind: z.enum(SubjectKind).default("unknown"),
        actionStatus: z.enum(ActionStatus).nullable(),
      }),
    )
    .default([]),
  /** The beginning of the text; `bodyTotal` counts all chunks. */
  body: z.array(SourceChunk),
  bodyTotal: z.int().default(0),
  /** Changes whenever the text does, so that a reader knows when its pages are out of date. */
  bodyVersion: z.string(),
});
export type SourceDetail = z.infer<typeof SourceDetail>;
