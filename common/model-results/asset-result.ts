import {
  ActionStatus,
  DictionaryEntryType,
  DictionaryReferentKind,
  EvidenceLevel,
  ExtractedMemoryEventType,
  ExtractedRelation,
  REFERENT_KIND_DESCRIPTION,
  Scope,
  SensitiveCategory,
  SubjectKind,
  TimePrecision,
  TimeStatus,
} from "#vocabulary";
import { z } from "zod";
import { AssetChange, EvidenceQuote } from "./asset-change.ts";
import { normalizeAssetResult } from "./repair-result.ts";

/** A relation; with another scope it stands beside the first one instead of replacing it. */
export const EdgeChange = z.object({
  id: z.string().optional(),
  relation: z.enum(ExtractedRelation),
  from: z.string(),
  to: z.string(),
  weight: z.number().min(0).max(1).optional(),
  evidenceLevel: z.enum(EvidenceLevel).optional(),
  evidence: z.array(EvidenceQuote).default([]),
  scope: Scope.optional(),
  validFrom: z.string().optional(),
  validTo: z.string().optional(),
});
export type EdgeChange = z.infer<typeof EdgeChange>;

/** Something that happened, was decided, is to be done or changed; it goes to the timeline. */
export const MemoryEventChange = z.object({
  id: z.string().optional(),
  eventType: z.enum(ExtractedMemoryEventType),
  title: z.string().min(1),
  body: z.string().default(""),
  /** At the source's own precision; the time of the upload never stands in for it. */
  occurredAt: z.string().optional(),
  timePrecision: z.enum(TimePrecision).default("unknown"),
  timeStatus: z.enum(TimeStatus).default("unknown"),
  proposedAt: z.string().optional(),
  validFrom: z.string().optional(),
  validTo: z.string().optional(),
  subjectKind: z.enum(SubjectKind).optional(),
  subjectRef: z.string().optional(),
  participants: z.array(z.string()).default([]),
  projectRef: z.string().optional(),
  ownerRef: z.string().optional(),
  entityRef: z.string().optional(),
  dueAt: z.string().optional(),
  actionStatus: z.enum(ActionStatus).optional(),
  fromState: z.string().optional(),
  toState: z.string().optional(),
  scope: Scope.optional(),
  evidence: z.array(EvidenceQuote).default([]),
  sensitiveCategories: z.array(z.enum(SensitiveCategory)).default([]),
});
export type MemoryEventChange = z.infer<typeof MemoryEventChange>;

/** One choice offered to the user; without a reference it is a meaning that the model knows. */
export const DictionaryCandidate = z.object({
  label: z.string().min(1),
  targetRef: z.string().optional(),
  reason: z.string().default(""),
});
export type DictionaryCandidate = z.infer<typeof DictionaryCandidate>;

/** A word particular to this user whose meaning the user is asked to confirm once. */
export const DictionaryDraft = z.object({
  term: z.string(),
  entryType: z.enum(DictionaryEntryType),
  /** Models must give it; older stored results may lack it. */
  referentKind: z.enum(DictionaryReferentKind).describe(REFERENT_KIND_DESCRIPTION).optional(),
  scopeDomain: z.string().default(""),
  targetRef: z.string().optional(),
  exampleSpan: z.string().default(""),
  candidates: z.array(DictionaryCandidate).default([]),
});
export type DictionaryDraft = z.infer<typeof DictionaryDraft>;

/** Usage as the model reports it; nothing relies on it. */
export const Consumed = z.object({
  tokens_in: z.int().min(0),
  tokens_out: z.int().min(0),
  cache_read: z.int().min(0).optional(),
  cache_creation: z.int().min(0).optional(),
  cost_usd: z.number().min(0),
  model: z.string().optional(),
});
export type Consumed = z.infer<typeof Consumed>;

/** An asset that the host removed, and why. */
export const DroppedAsset = z.object({
  id: z.string(),
  name: z.string(),
  kind: z.string(),
  reason: z.enum(["unknown_kind", "noise", "prior_tail", "high_risk"]),
});
export type DroppedAsset = z.infer<typeof DroppedAsset>;

/** What one model call returns for one window of a record, as models are asked for it. */
export const AssetResultStrict = z.object({
  schema_version: z.literal("asset_result_v3").default("asset_result_v3"),
  skill: z.string(),
  summary: z
    .string()
    .default("")
    .describe(
      "整份记录或本段的可读摘要，不代替原文。先用一两句话概述；有几个互不相干的主题或结论时，用空行分开，并用 Markdown 小标题或列表组织，不要写成一整段长文；材料短就只写一两句。不编造内容，不留空的小节。",
    ),
  tags: z.array(z.string()).default([]),
  assets: z.array(AssetChange).default([]),
  edges: z.array(EdgeChange).default([]),
  memory_events: z.array(MemoryEventChange).default([]),
  dictionary: z.array(DictionaryDraft).default([]),
  consumed: Consumed.default({ tokens_in: 0, tokens_out: 0, cost_usd: 0 }),
  notes: z.string().optional(),
  dropped: z.array(DroppedAsset).default([]).describe("由服务端填写，模型始终留空。"),
});

/** The same result as it is read: repaired first, then held to the strict form. */
export const AssetResult = z.preprocess(normalizeAssetResult, AssetResultStrict);
export type AssetResult = z.infer<typeof AssetResultStrict>;
