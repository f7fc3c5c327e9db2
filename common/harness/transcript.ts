import { z } from "zod";
import { ApprovalDecision, ApprovalRequest } from "./approvals.ts";
import { Attachment } from "./attachments.ts";
import { CallId, ItemId, RunId } from "./ids.ts";
import { IngestAttachment, IngestOrigin, IngestRejectedRef, IngestSourceRef } from "./ingest.ts";
import { ApprovalVoided, ModelFailure, NoticeText } from "./notices.ts";

/** A message of the user, or a steering message. */
export const UserItem = z.object({
  kind: z.literal("user"),
  id: ItemId,
  runId: RunId,
  ts: z.number(),
  text: z.string(),
  steer: z.boolean().optional(),
  skill: z.string().optional(),
  attachments: z.array(Attachment),
});
export type UserItem = z.infer<typeof UserItem>;

export const AssistantItem = z.object({
  kind: z.literal("assistant"),
  id: ItemId,
  runId: RunId,
  ts: z.number(),
  text: z.string(),
  reasoning: z.string().nullable(),
  status: z.enum(["streaming", "done", "failed"]),
  /** The partial reply kept when the run was stopped. */
  interrupted: z.boolean().optional(),
});
export type AssistantItem = z.infer<typeof AssistantItem>;

/** One tool call and its outcome; `output` and `isError` are there once a result arrived. */
export const ToolItem = z.object({
  kind: z.literal("tool"),
  id: ItemId,
  runId: RunId,
  ts: z.number(),
  callId: CallId,
  name: z.string(),
  input: z.unknown(),
  output: z.unknown().optional(),
  isError: z.boolean().optional(),
  status: z.enum(["running", "awaiting_approval", "done", "failed", "cancelled", "unknown"]),
  truncated: z.boolean().optional(),
  spillPath: z.string().optional(),
  /** Texts of a sub-agent working inside this call, in arrival order. */
  subagent: z.array(z.string()).optional(),
});
export type ToolItem = z.infer<typeof ToolItem>;

export const ApprovalItem = z.object({
  kind: z.literal("approval"),
  id: ItemId,
  runId: RunId,
  ts: z.number(),
  request: ApprovalRequest,
  decision: ApprovalDecision.optional(),
  status: z.enum(["pending", "decided"]),
  /** Present when the run's end answered in place of the user. */
  voided: ApprovalVoided.optional(),
});
export type ApprovalItem = z.infer<typeof ApprovalItem>;

/** A marker line in the conversation. */
export const NoticeItem = z.object({
  kind: z.literal("notice"),
  id: ItemId,
  runId: RunId.nullable(),
  ts: z.number(),
  tone: z.enum(["interrupted", "failed", "info"]),
  text: z.string(),
  textCode: NoticeText.optional(),
  failure: ModelFailure.optional(),
});
export type NoticeItem = z.infer<typeof NoticeItem>;

/** A card of what was taken into memory. */
export const IngestItem = z.object({
  kind: z.literal("ingest"),
  id: ItemId,
  runId: RunId.nullable(),
  ts: z.number(),
  origin: IngestOrigin,
  title: z.string(),
  jobId: z.string().nullable(),
  sources: z.array(IngestSourceRef),
  duplicates: z.array(IngestSourceRef),
  rejected: z.array(IngestRejectedRef),
  note: z.string().nullable(),
  attachments: z.array(IngestAttachment),
});
export type IngestItem = z.infer<typeof IngestItem>;

export const TranscriptItem = z.discriminatedUnion("kind", [
  UserItem,
  AssistantItem,
  ToolItem,
  ApprovalItem,
  NoticeItem,
  IngestItem,
]);
export type TranscriptItem = z.infer<typeof TranscriptItem>;
