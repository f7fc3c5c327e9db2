import { z } from "zod";
import { AgentInfo, SkillSummary } from "./agents.ts";
import { ApprovalDecision } from "./approvals.ts";
import { Attachment } from "./attachments.ts";
import { ApprovalId, AttachmentId, FollowupId, ItemId, RunId, SessionId } from "./ids.ts";
import { IngestAttachment, IngestOrigin, IngestRejectedRef, IngestSourceRef } from "./ingest.ts";
import {
  ModelCatalog,
  ModelPrefs,
  ModelPrefsPatch,
  ModelProviderId,
  ProviderInfo,
} from "./models.ts";
import { EMPTY_MESSAGE } from "./rpc.ts";
import { SessionHeader } from "./session-header.ts";
import { SessionListItem, Snapshot, UnsavedAttachment } from "./snapshot.ts";

const none = z.object({}).default({});
const ok = z.object({ ok: z.literal(true) });
const okWithHeader = ok.extend({ header: SessionHeader });
const okNextTurn = ok.extend({ appliesNextTurn: z.boolean() });
const session = z.object({ sessionId: SessionId });
const followup = session.extend({ followupId: FollowupId });
const party = z.object({ name: z.string(), version: z.string() });
const attachmentIds = z.array(AttachmentId).default([]);

const notEmpty = (text: string, ids: readonly AttachmentId[]) =>
  text.trim() !== "" || ids.length > 0;
const message = session
  .extend({ text: z.string(), attachmentIds })
  .refine((params) => notEmpty(params.text, params.attachmentIds), EMPTY_MESSAGE);

/** What the window may ask of the harness: host and window check parameters and results with the same schemas. */
export const methods = {
  hello: {
    params: z.object({ protocolVersion: z.int(), client: party }),
    result: z.object({ protocolVersion: z.int(), server: party, providers: z.array(z.string()) }),
  },

  "agent/list": { params: none, result: z.object({ agents: z.array(AgentInfo) }) },
  "agent/models": { params: z.object({ provider: z.string() }), result: ModelCatalog },
  "skill/list": { params: none, result: z.object({ skills: z.array(SkillSummary) }) },

  "session/create": {
    params: z.object({
      provider: z.string(),
      cwd: z.string().optional(),
      model: z.string().optional(),
      thinkingOptionId: z.string().optional(),
      modeId: z.string().optional(),
      title: z.string().optional(),
    }),
    result: z.object({ sessionId: SessionId, header: SessionHeader }),
  },
  /** Newest change first; `nextCursor` comes only with a full page. */
  "session/list": {
    params: z
      .object({
        limit: z.int().min(1).max(200).optional(),
        cursor: z.string().nullable().optional(),
        q: z.string().optional(),
        archive: z.enum(["active", "archived", "all"]).optional(),
      })
      .default({}),
    result: z.object({ sessions: z.array(SessionListItem), nextCursor: z.string().nullable() }),
  },
  "session/get": { params: session, result: z.object({ snapshot: Snapshot }) },
  "session/rename": { params: session.extend({ title: z.string() }), result: ok },
  "session/archive": { params: session, result: okWithHeader },
  "session/unarchive": { params: session, result: okWithHeader },
  "session/delete": { params: session, result: ok },
  "session/set-mode": { params: session.extend({ modeId: z.string() }), result: okNextTurn },
  /** Null returns to the session's own folder. */
  "session/set-cwd": {
    params: session.extend({ cwd: z.string().nullable() }),
    result: okWithHeader,
  },
  "session/set-model": {
    params: session.extend({
      model: z.string().nullable(),
      thinkingOptionId: z.string().nullable(),
    }),
    result: okNextTurn,
  },
  "session/compact": { params: session, result: ok },
  "session/soft-only": { params: session.extend({ allowed: z.boolean() }), result: ok },
  "session/ingest": {
    params: session.extend({
      origin: IngestOrigin,
      title: z.string(),
      jobId: z.string().nullable(),
      sources: z.array(IngestSourceRef),
      duplicates: z.array(IngestSourceRef).default([]),
      rejected: z.array(IngestRejectedRef).default([]),
      note: z.string().nullable().default(null),
      attachments: z.array(IngestAttachment).default([]),
    }),
    result: ok.extend({ itemId: ItemId }),
  },
  "attachments/unsaved": {
    params: z
      .object({
        sinceDays: z.int().min(1).max(365).optional(),
        limit: z.int().min(1).max(500).optional(),
      })
      .default({}),
    result: z.object({ items: z.array(UnsavedAttachment) }),
  },

  "run/start": {
    params: session
      .extend({ prompt: z.string(), skill: z.string().min(1).optional(), attachmentIds })
      .refine((params) => notEmpty(params.prompt, params.attachmentIds), EMPTY_MESSAGE),
    result: z.object({ runId: RunId }),
  },
  "run/steer": { params: message, result: ok },
  /** A run stopped before the agent produced anything gives its prompt back for the input box. */
  "run/abort": {
    params: session,
    result: ok.extend({
      retractedPrompt: z.string().nullable(),
      retractedAttachments: z.array(Attachment).default([]),
    }),
  },
  "run/followup": { params: message, result: z.object({ followupId: FollowupId }) },
  "run/followup-edit": { params: followup.extend({ text: z.string().min(1) }), result: ok },
  "run/followup-remove": { params: followup, result: ok },
  "run/followup-steer": { params: followup, result: ok },
  "approval/decide": {
    params: session.extend({ approvalId: ApprovalId, decision: ApprovalDecision }),
    result: ok,
  },

  "provider/list": { params: none, result: z.object({ providers: z.array(ProviderInfo) }) },
  "credential/set": {
    params: z.object({
      provider: ModelProviderId,
      apiKey: z.string(),
      verify: z.boolean().optional(),
    }),
    result: ok,
  },
  "credential/delete": { params: z.object({ provider: ModelProviderId }), result: ok },
  "prefs/get": {
    params: none,
    result: z.object({
      prefs: ModelPrefs,
      /** The model that sessions without a chosen one really use. */
      effectiveDefaultModel: z.string().nullable().default(null),
      defaultModelStale: z.boolean().default(false),
    }),
  },
  "prefs/set": {
    params: z.object({ prefs: ModelPrefsPatch }),
    result: z.object({ prefs: ModelPrefs }),
  },
  "endpoint/fetch-models": {
    params: z.object({ endpointId: z.string() }),
    result: z.object({ ids: z.array(z.string()) }),
  },
} as const;

export type RpcMethod = keyof typeof methods;
/** What the window gives; defaulted parameters may be left out. */
export type RpcParamsInput<Method extends RpcMethod> = z.input<(typeof methods)[Method]["params"]>;
/** What a handler sees, with defaults filled in. */
export type RpcParams<Method extends RpcMethod> = z.output<(typeof methods)[Method]["params"]>;
/** What a handler answers; defaulted fields may be left out. */
export type RpcResultInput<Method extends RpcMethod> = z.input<(typeof methods)[Method]["result"]>;
export type RpcResult<Method extends RpcMethod> = z.output<(typeof methods)[Method]["result"]>;

export const isRpcMethod = (name: string): name is RpcMethod => Object.hasOwn(methods, name);
