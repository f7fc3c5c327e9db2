import { z } from "zod";

// Each id is an opaque non-empty string of its own type, so that one kind never passes for another.
const idOf = <Kind extends string>(_kind: Kind) => z.string().min(1).brand<Kind>();

/** One agent session: a conversation with its log, header and working folder. */
export const SessionId = idOf("SessionId");
export type SessionId = z.infer<typeof SessionId>;

/** One run: a user message carried to its end. */
export const RunId = idOf("RunId");
export type RunId = z.infer<typeof RunId>;

/** One visible item of the transcript. */
export const ItemId = idOf("ItemId");
export type ItemId = z.infer<typeof ItemId>;

/** One approval request; the answer quotes it. */
export const ApprovalId = idOf("ApprovalId");
export type ApprovalId = z.infer<typeof ApprovalId>;

/** One tool call on the provider's side; it pairs a call with its result. */
export const CallId = idOf("CallId");
export type CallId = z.infer<typeof CallId>;

/** One queued follow-up message. */
export const FollowupId = idOf("FollowupId");
export type FollowupId = z.infer<typeof FollowupId>;

/** One stored reference attachment; its bytes stay in the attachment store. */
export const AttachmentId = idOf("AttachmentId");
export type AttachmentId = z.infer<typeof AttachmentId>;

// The parse operations throw a validation error for an empty text.
export const asSessionId = (text: string): SessionId => SessionId.parse(text);
export const asRunId = (text: string): RunId => RunId.parse(text);
export const asItemId = (text: string): ItemId => ItemId.parse(text);
export const asApprovalId = (text: string): ApprovalId => ApprovalId.parse(text);
export const asCallId = (text: string): CallId => CallId.parse(text);
export const asFollowupId = (text: string): FollowupId => FollowupId.parse(text);
export const asAttachmentId = (text: string): AttachmentId => AttachmentId.parse(text);
