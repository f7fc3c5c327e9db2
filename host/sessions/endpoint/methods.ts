import { listSkills } from "#engine";
import type {
  Attachment,
  AttachmentId,
  RpcMethod,
  RpcParams,
  RpcResultInput,
  SessionId,
} from "#harness";
import { messages } from "#language";
import type { ModelRuntime } from "#models";
import type { AttachmentStore } from "../attachments/attachment-store.ts";
import { ProviderNotFoundError, refusal } from "../errors.ts";
import type { SessionManager } from "../manager/session-manager.ts";
import { httpText } from "./answers.ts";

export interface MethodsOptions {
  manager: SessionManager;
  models?: ModelRuntime;
  attachments?: AttachmentStore;
  serverName: string;
  serverVersion: string;
}

export type Methods = {
  [Method in RpcMethod]: (
    params: RpcParams<Method>,
  ) => RpcResultInput<Method> | Promise<RpcResultInput<Method>>;
};

/** A parameter has the right form but names what isn't there. */
export class InvalidParamsError extends Error {
  override readonly name = "InvalidParamsError";
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** What the window may ask, and who answers it. */
export function createMethods(options: MethodsOptions): Methods {
  const { manager, serverName: name, serverVersion: version } = options;
  const ok = { ok: true } as const;

  const models = (): ModelRuntime => {
    if (!options.models) throw new ProviderNotFoundError("kestrilon");
    return options.models;
  };

  /** The attachments of a message; one that is missing fails the call before an agent hears of it. */
  async function sent(sessionId: SessionId, ids: readonly AttachmentId[]): Promise<Attachment[]> {
    const attachments: Attachment[] = [];
    for (const id of ids) {
      if (!options.attachments) throw refusal("attachmentsUnavailable");
      const attachment = await options.attachments.get(sessionId, id);
      if (!attachment) {
        throw new InvalidParamsError(
          "attachment_not_found",
          messages(httpText).attachmentNotFound(id),
        );
      }
      attachments.push(attachment);
    }
    return attachments;
  }

  return {
    hello: () => ({
      protocolVersion: 1,
      server: { name, version },
      providers: manager.providerNames(),
    }),

    "agent/list": async () => ({ agents: await manager.listAgents() }),
    "agent/models": ({ provider }) => manager.models(provider),
    "skill/list": () => ({
      skills: listSkills().map(({ name, description }) => ({ name, description })),
    }),

    "session/create": async (input) => {
      const header = await manager.createSession(input);
      return { sessionId: header.sessionId, header };
    },
    "session/list": (query) => manager.listSessions(query),
    "session/get": async ({ sessionId }) => ({ snapshot: await manager.getSnapshot(sessionId) }),
    "session/rename": async ({ sessionId, title }) => {
      await manager.rename(sessionId, title);
      return ok;
    },
    "session/archive": async ({ sessionId }) => ({
      ...ok,
      header: await manager.archive(sessionId),
    }),
    "session/unarchive": async ({ sessionId }) => ({
      ...ok,
      header: await manager.unarchive(sessionId),
    }),
    "session/delete": async ({ sessionId }) => {
      await manager.delete(sessionId);
      return ok;
    },
    "session/set-mode": async ({ sessionId, modeId }) => ({
      ...ok,
      ...(await manager.setMode(sessionId, modeId)),
    }),
    "session/set-cwd": async ({ sessionId, cwd }) => ({
      ...ok,
      header: await manager.setCwd(sessionId, cwd),
    }),
    "session/set-model": async ({ sessionId, model, thinkingOptionId }) => ({
      ...ok,
      ...(await manager.setModel(sessionId, model, thinkingOptionId)),
    }),
    "session/compact": async ({ sessionId }) => {
      await manager.compact(sessionId);
      return ok;
    },
    "session/soft-only": async ({ sessionId, allowed }) => {
      await manager.setSoftOnly(sessionId, allowed);
      return ok;
    },
    "session/ingest": async ({ sessionId, ...card }) => ({
      ...ok,
      itemId: await manager.recordIngest(sessionId, card),
    }),
    "attachments/unsaved": (query) => manager.listUnsavedAttachments(query),

    "run/start": async ({ sessionId, prompt, skill, attachmentIds }) => {
      const attachments = await sent(sessionId, attachmentIds);
      return { runId: await manager.startRun(sessionId, prompt, { skill, attachments }) };
    },
    "run/steer": async ({ sessionId, text, attachmentIds }) => {
      await manager.steer(sessionId, text, await sent(sessionId, attachmentIds));
      return ok;
    },
    "run/abort": async ({ sessionId }) => ({ ...ok, ...(await manager.abort(sessionId)) }),
    "run/followup": async ({ sessionId, text, attachmentIds }) => {
      const attachments = await sent(sessionId, attachmentIds);
      return { followupId: await manager.followup(sessionId, text, attachments) };
    },
    "run/followup-edit": async ({ sessionId, followupId, text }) => {
      await manager.followupEdit(sessionId, followupId, text);
      return ok;
    },
    "run/followup-remove": async ({ sessionId, followupId }) => {
      await manager.followupRemove(sessionId, followupId);
      return ok;
    },
    "run/followup-steer": async ({ sessionId, followupId }) => {
      await manager.followupSteer(sessionId, followupId);
      return ok;
    },
    "approval/decide": async ({ sessionId, approvalId, decision }) => {
      await manager.decide(sessionId, approvalId, decision);
      return ok;
    },

    "provider/list": async () => ({ providers: await models().listProviders() }),
    "credential/set": async ({ provider, apiKey, verify }) => {
      if (verify) await models().verifyAndSetCredential(provider, apiKey);
      else await models().setCredential(provider, apiKey);
      return ok;
    },
    "credential/delete": async ({ provider }) => {
      await models().deleteCredential(provider);
      return ok;
    },
    "prefs/get": async () => {
      const defaultModelStale = await models().defaultModelStale();
      return {
        prefs: models().getPrefs(),
        effectiveDefaultModel: defaultModelStale ? null : await models().effectiveDefaultModel(),
        defaultModelStale,
      };
    },
    "prefs/set": async ({ prefs }) => ({ prefs: await models().setPrefs(prefs) }),
    "endpoint/fetch-models": async ({ endpointId }) => ({
      ids: await models().fetchEndpointModels(endpointId),
    }),
  };
}
