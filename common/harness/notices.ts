import { z } from "zod";

/** A notice's text in structured form, so that the window words it anew in its present language. */
export const NoticeText = z.discriminatedUnion("code", [
  z.object({ code: z.literal("aborted") }),
  z.object({ code: z.literal("crashed") }),
  z.object({ code: z.literal("compacting") }),
  z.object({
    code: z.literal("compacted"),
    preTokens: z.number().nullable(),
    postTokens: z.number().nullable(),
  }),
  z.object({ code: z.literal("compact-skipped"), note: z.string() }),
  z.object({ code: z.literal("empty-response-retry") }),
  z.object({ code: z.literal("repeat-tool-call") }),
  z.object({ code: z.literal("new-thread") }),
]);
export type NoticeText = z.infer<typeof NoticeText>;

/** How the run ended that took a pending approval with it; the user refused nothing. */
export const ApprovalVoided = z.enum(["interrupted", "failed", "completed"]);
export type ApprovalVoided = z.infer<typeof ApprovalVoided>;

export const ModelFailureKind = z.enum([
  "busy",
  "rate_limit",
  "timeout",
  "connection",
  "blocked",
  "auth",
  "credit",
  "context",
  "rejected",
  "request",
  "service",
  "unknown",
]);
export type ModelFailureKind = z.infer<typeof ModelFailureKind>;

export const ModelFailure = z.object({
  kind: ModelFailureKind,
  /** The failed run had already shown some of its reply. */
  partial: z.boolean(),
  /** The raw failure text with credentials masked. */
  details: z.string(),
});
export type ModelFailure = z.infer<typeof ModelFailure>;
