import { z } from "zod";
import { ApprovalId, CallId } from "./ids.ts";

/** Readers treat every kind other than "plan" and "question" like "tool". */
export const ApprovalKind = z.enum(["tool", "plan", "question", "mode", "other"]);
export type ApprovalKind = z.infer<typeof ApprovalKind>;

/** A button that the provider offers. */
export const ApprovalAction = z.object({
  id: z.string(),
  label: z.string(),
  tone: z.enum(["primary", "secondary", "danger"]).optional(),
});
export type ApprovalAction = z.infer<typeof ApprovalAction>;

export const ApprovalQuestionOption = z.object({
  label: z.string(),
  description: z.string().optional(),
});
export type ApprovalQuestionOption = z.infer<typeof ApprovalQuestionOption>;

export const ApprovalQuestion = z.object({
  /** Answers refer to the question by it. */
  id: z.string(),
  question: z.string(),
  header: z.string().optional(),
  options: z.array(ApprovalQuestionOption).default([]),
  multiSelect: z.boolean().optional(),
  allowOther: z.boolean().optional(),
  /** The answer is entered masked. */
  secret: z.boolean().optional(),
});
export type ApprovalQuestion = z.infer<typeof ApprovalQuestion>;

/** What a call of the own agent asks for; the approval binds exactly this call with these permissions. */
export const RequestedPermissions = z.object({
  sandbox: z.string().nullable().default(null),
  /** Paths outside the working folder that the call would write. */
  paths: z.array(z.string()).default([]),
  memoryWrite: z.boolean().default(false),
});
export type RequestedPermissions = z.infer<typeof RequestedPermissions>;

/** The one shape in which every agent asks the user. */
export const ApprovalRequest = z.object({
  id: ApprovalId,
  provider: z.string(),
  /** The provider's own name of what is asked. */
  name: z.string(),
  kind: ApprovalKind,
  title: z.string(),
  description: z.string().optional(),
  input: z.unknown().optional(),
  /** Stands in the place of the input where the user reads it. */
  detail: z.unknown().optional(),
  actions: z.array(ApprovalAction).default([]),
  plan: z.string().optional(),
  questions: z.array(ApprovalQuestion).optional(),
  /** Under which a session-wide allow is remembered; absent means `name`. */
  rememberKey: z.string().optional(),
  /** The own agent's tool call that waits for this answer. */
  callId: CallId.optional(),
  requestedPermissions: RequestedPermissions.optional(),
});
export type ApprovalRequest = z.infer<typeof ApprovalRequest>;

export const ApprovalDecision = z.object({
  behavior: z.enum(["allow", "deny"]),
  scope: z.enum(["once", "session"]).default("once"),
  selectedActionId: z.string().optional(),
  updatedInput: z.unknown().optional(),
  /** By question id: labels of the chosen options, a free answer among them. */
  answers: z.record(z.string(), z.array(z.string())).optional(),
  /** A sentence for the agent, mostly with a denial. */
  message: z.string().optional(),
  /** With a denial: stop the run as well. */
  interrupt: z.boolean().optional(),
});
export type ApprovalDecision = z.infer<typeof ApprovalDecision>;
