import { z } from "zod";
import { isObject } from "#text";
import { ApprovalDecision, ApprovalRequest } from "./approvals.ts";
import { Attachment } from "./attachments.ts";
import {
  AssistantBlock,
  ProviderState,
  RunEndReason,
  ToolResultStatus,
  TurnStopReason,
} from "./event-values.ts";
import { ApprovalId, CallId, FollowupId, ItemId, RunId, type SessionId } from "./ids.ts";
import { IngestAttachment, IngestOrigin, IngestRejectedRef, IngestSourceRef } from "./ingest.ts";
import { MemoryRefs } from "./memory-refs.ts";
import { Count, PositiveInt } from "./numbers.ts";

// A field added later is nullable with default null (or has another default): older logs validate as they lie.
const bodyOf = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.object({ type: z.literal(type), ...shape });
const attachments = z.array(Attachment).default([]);
const textOrNull = z.string().nullable();
const numberOrNull = z.number().nullable();
const laterText = textOrNull.default(null);
const laterNumber = numberOrNull.default(null);

const sessionEvents = [
  /** Always the first event of a log, repeating the new header's values. */
  bodyOf("session/created", {
    provider: z.string(),
    cwd: z.string(),
    model: textOrNull,
    thinkingOptionId: laterText,
    modeId: z.string(),
  }),
  bodyOf("session/external-ref", { externalRef: z.string() }),
  bodyOf("session/mode-changed", { modeId: z.string() }),
  bodyOf("session/cwd-changed", { cwd: z.string(), cwdManaged: z.boolean() }),
  bodyOf("session/model-changed", { model: textOrNull, thinkingOptionId: textOrNull }),
] as const;

const runEvents = [
  bodyOf("run/started", {
    runId: RunId,
    prompt: z.string(),
    skill: laterText,
    attachments,
    contextGeneration: Count.default(0),
  }),
  bodyOf("run/completed", { runId: RunId }),
  /** `error` is stored raw: it is classified and redacted when shown. */
  bodyOf("run/failed", { runId: RunId, error: z.string() }),
  bodyOf("run/interrupted", { runId: RunId, reason: RunEndReason }),
  /** One turn is one model call of the own agent within a run. */
  bodyOf("turn/started", { runId: RunId, turnIndex: Count }),
  bodyOf("turn/completed", { runId: RunId, turnIndex: Count, stopReason: TurnStopReason }),
] as const;

const messageEvents = [
  bodyOf("message/user", {
    runId: RunId,
    itemId: ItemId,
    text: z.string(),
    skill: laterText,
    attachments,
  }),
  /** The placeholder that live fragments fill. */
  bodyOf("message/assistant-started", { runId: RunId, itemId: ItemId }),
  bodyOf("message/assistant", {
    runId: RunId,
    itemId: ItemId,
    text: z.string(),
    reasoning: textOrNull,
    /** With `providerState`, what the own agent replays; coding agents leave both null. */
    blocks: z.array(AssistantBlock).nullable().default(null),
    providerState: ProviderState.nullable().default(null),
    /** The partial reply that had streamed out when the run was stopped. */
    interrupted: z.boolean().default(false),
  }),
  /** A reminder to the model that the window shows as a notice. */
  bodyOf("message/system", {
    runId: RunId,
    itemId: ItemId,
    reason: z.enum(["repeat-tool-call", "empty-response-retry"]),
    text: z.string(),
  }),
] as const;

const toolEvents = [
  bodyOf("tool/call", {
    runId: RunId,
    itemId: ItemId,
    callId: CallId,
    name: z.string(),
    input: z.unknown().default(null),
  }),
  /** A call that started and has no result counts as undetermined after a restart. */
  bodyOf("tool/started", {
    runId: RunId,
    itemId: ItemId,
    callId: CallId,
    /** Let through by policy, or by the user. */
    decision: z.enum(["allow", "approved"]).nullable().default(null),
    sandboxMode: laterText,
    argumentsHash: laterText,
  }),
  bodyOf("tool/result", {
    runId: RunId,
    itemId: ItemId,
    callId: CallId,
    output: z.unknown().default(null),
    isError: z.boolean(),
    /** Null from coding agents, which know only `isError`. */
    status: ToolResultStatus.nullable().default(null),
    truncated: z.boolean().nullable().default(null),
    /** Where the whole output lies when it was cut. */
    spillPath: laterText,
    memoryRefs: MemoryRefs.nullable().default(null),
  }),
] as const;

const approvalEvents = [
  bodyOf("approval/asked", { runId: RunId, itemId: ItemId, request: ApprovalRequest }),
  bodyOf("approval/decided", {
    runId: RunId,
    itemId: ItemId,
    approvalId: ApprovalId,
    decision: ApprovalDecision,
  }),
] as const;

const followupEvents = [
  /** A steering message has reached the model in the running run. */
  bodyOf("steer", { runId: RunId, itemId: ItemId, text: z.string(), attachments }),
  bodyOf("followup/queued", {
    followupId: FollowupId,
    text: z.string(),
    front: z.boolean().default(false),
    attachments,
  }),
  bodyOf("followup/edited", { followupId: FollowupId, text: z.string() }),
  bodyOf("followup/removed", { followupId: FollowupId }),
  bodyOf("followup/consumed", { followupId: FollowupId, runId: RunId }),
] as const;

const usageEvents = [
  bodyOf("usage", {
    runId: RunId,
    /** All input, cache reads and writes included. */
    inputTokens: z.number(),
    outputTokens: z.number(),
    costUsd: numberOrNull,
    cacheReadTokens: laterNumber,
    cacheWriteTokens: laterNumber,
    reasoningTokens: laterNumber,
    /** The size of the context at the end of the turn. */
    contextTokens: laterNumber,
    contextWindow: laterNumber,
  }),
  bodyOf("provider/retry", {
    runId: RunId,
    attempt: PositiveInt,
    maxAttempts: PositiveInt,
    delayMs: Count,
    error: z.string(),
  }),
] as const;

const contextEvents = [
  bodyOf("compaction/started", { runId: RunId.nullable(), trigger: z.enum(["auto", "manual"]) }),
  bodyOf("compaction/completed", {
    runId: RunId.nullable(),
    preTokens: numberOrNull,
    postTokens: numberOrNull,
    note: textOrNull,
    /** The checkpoint text that stands for everything before `retainedFromSeq`. */
    summary: laterText,
    retainedFromSeq: PositiveInt.nullable().default(null),
    /** Calls whose outputs the context shows trimmed, accumulated over successive compactions. */
    prunedCallIds: z.array(CallId).nullable().default(null),
  }),
  /** The agent's context restarts here. */
  bodyOf("context/boundary", {
    generation: Count,
    reason: z.enum(["memory-invalidated", "soft-only-off", "manual", "cwd-changed"]),
  }),
  /** Memories that the session has read changed; `hits` of them. */
  bodyOf("memory/context-invalidated", {
    runId: RunId.nullable(),
    libraryId: z.string(),
    revision: z.int(),
    hits: Count,
    reason: z.enum(["changed", "library-changed", "revision-gap", "soft-only-off"]),
  }),
  bodyOf("memory/soft-only-allowed", { allowed: z.boolean() }),
] as const;

const otherEvents = [
  /** A card of what was taken into memory; it enters no model context. */
  bodyOf("ingest/recorded", {
    runId: RunId.nullable(),
    itemId: ItemId,
    origin: IngestOrigin,
    title: z.string(),
    jobId: textOrNull,
    sources: z.array(IngestSourceRef),
    duplicates: z.array(IngestSourceRef).default([]),
    rejected: z.array(IngestRejectedRef).default([]),
    note: laterText,
    attachments: z.array(IngestAttachment).default([]),
  }),
  bodyOf("provider/raw", { provider: z.string(), kind: z.string(), data: z.unknown() }),
] as const;

const KnownEventBody = z.discriminatedUnion("type", [
  ...sessionEvents,
  ...runEvents,
  ...messageEvents,
  ...toolEvents,
  ...approvalEvents,
  ...followupEvents,
  ...usageEvents,
  ...contextEvents,
  ...otherEvents,
]);

type ExtEventType = `ext/${string}/${string}`;
const ExtEventBody = z.object({
  type: z.custom<ExtEventType>(
    (type) => typeof type === "string" && /^ext\/[^/]+\/./s.test(type),
    "ext 事件 type 必须形如 ext/<provider>/<kind>",
  ),
  data: z.unknown().default(null),
});

/** An event that one provider keeps for itself; readers ignore those they don't know. */
export type ExtEventBody = z.infer<typeof ExtEventBody>;

/** What an event says: one of the closed set told apart by `type`, or an extension. */
export type EventBody = z.infer<typeof KnownEventBody> | ExtEventBody;

/** An event body as its writer may give it, with defaulted fields left out. */
export type EventBodyInput = z.input<typeof KnownEventBody> | z.input<typeof ExtEventBody>;

/** An event as the log stores it; `parentSeq` is the one before, null for the first. */
export type SessionEvent = EventBody & {
  seq: number;
  sessionId: SessionId;
  ts: number;
  parentSeq: number | null;
};

/** The stored event of one type. */
export type SessionEventOf<Type extends EventBody["type"]> = Extract<SessionEvent, { type: Type }>;

const isExtType = (type: unknown) => typeof type === "string" && type.startsWith("ext/");

/**
 * Checks a body before it is stored and after it is read: fills in defaults and drops undeclared fields.
 * Throws the validator's error.
 */
export function parseStoredEventBody(raw: unknown): EventBody {
  const type = isObject(raw) ? raw.type : undefined;
  return isExtType(type) ? ExtEventBody.parse(raw) : KnownEventBody.parse(raw);
}

export function isExtEvent<Event extends { type: string }>(
  event: Event,
): event is Event & { type: ExtEventType } {
  return isExtType(event.type);
}

/** The runs whose message the user took back. The log keeps it, but nobody is to hear of it any more. */
export const runsTakenBack = (events: readonly SessionEvent[]): ReadonlySet<RunId> =>
  new Set(
    events.flatMap((event) =>
      event.type === "run/interrupted" && event.reason === "retract" ? [event.runId] : [],
    ),
  );
