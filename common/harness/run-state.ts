import { z } from "zod";
import { ApprovalKind } from "./approvals.ts";
import { Attachment } from "./attachments.ts";
import { FollowupId, ItemId, RunId } from "./ids.ts";
import { Count } from "./numbers.ts";

/** "idle": no run yet, or the last one was retracted. */
export const RunStatus = z.enum(["idle", "running", "completed", "failed", "interrupted"]);
export type RunStatus = z.infer<typeof RunStatus>;

export const FollowupItem = z.object({
  id: FollowupId,
  text: z.string(),
  attachments: z.array(Attachment),
});
export type FollowupItem = z.infer<typeof FollowupItem>;

/** A steering message accepted but not yet delivered to the model. */
export const PendingSteer = z.object({ text: z.string(), attachments: z.array(Attachment) });
export type PendingSteer = z.infer<typeof PendingSteer>;

/** Tokens in the context, and the model's window when the provider reports it. */
export const ContextUsage = z.object({ used: z.number(), window: z.number().nullable() });
export type ContextUsage = z.infer<typeof ContextUsage>;

/** The current or last run; `queued` and everything below it belong to the session and outlive its runs. */
export const RunState = z.object({
  runId: RunId.nullable(),
  status: RunStatus,
  startedAt: z.number().nullable(),
  endedAt: z.number().nullable(),
  error: z.string().nullable(),
  /** Approval items waiting for an answer, in the order asked. */
  pendingApprovals: z.array(ItemId),
  pendingSteers: z.array(PendingSteer),
  queued: z.array(FollowupItem),
  contextUsage: ContextUsage.nullable().default(null),
  /** Memories the session read have changed: its next run starts behind a new context boundary. */
  memoryStale: z.boolean().default(false),
  softOnlyAllowed: z.boolean().default(false),
  contextGeneration: Count.default(0),
});
export type RunState = z.infer<typeof RunState>;

/** What a row of the session list shows of the session's work. */
export const SessionActivity = z.object({
  status: RunStatus,
  /** The kind of the first approval waiting for the user. */
  waiting: ApprovalKind.nullable(),
});
export type SessionActivity = z.infer<typeof SessionActivity>;

/** Sums over the whole log; a retracted run counts neither as a run nor as a user message. */
export const SessionStats = z.object({
  runs: z.number(),
  userMessages: z.number(),
  assistantMessages: z.number(),
  toolCalls: z.number(),
  approvals: z.number(),
  inputTokens: z.number(),
  outputTokens: z.number(),
  costUsd: z.number(),
  cacheReadTokens: z.number(),
  cacheWriteTokens: z.number(),
  reasoningTokens: z.number(),
});
export type SessionStats = z.infer<typeof SessionStats>;
