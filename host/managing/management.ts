import { nowIso } from "#store";

/** The user's own message in which an agent found the wish, as the host recorded it. */
export type IntentProof = {
  sessionId: string;
  runId: string;
  messageId: string;
  /** The whole text of the message. */
  quote: string;
  verified: boolean;
};

/** The grant under which an outside tool acts. */
export type ExternalAuthorization = { client: string; connectionId: string };

/**
 * On whose behalf a memory is managed; it decides what is allowed. Callers build it from the host's own
 * records, never from the fields of a request or of a tool's input.
 */
export type ManagementInput = {
  /** The user, when absent. */
  actor?: "user" | "model";
  intentProof?: IntentProof | null | undefined;
  /** Counts only for a model. */
  externalAuthorization?: ExternalAuthorization | undefined;
  /** ISO time of the operation; now, when absent. */
  at?: string;
};

/** A management input that has been checked. */
export type ManagementContext = {
  actor: "user" | "model";
  intentProof: IntentProof | null;
  externalAuthorization?: ExternalAuthorization;
  at: string;
  /** The basis of an attribution that the operation makes. */
  basis: "user_confirmed" | "explicit";
};

/** An operation that was refused; the message tells why, in the words of whoever asked. */
export class ManagementRefusal extends Error {
  override name = "ManagementRefusal";
}

/** Only the user may manage memories, or a model on the user's verified word or with a grant. */
export function managementContext(input: ManagementInput): ManagementContext {
  const { actor = "user", intentProof = null, at = nowIso() } = input;
  const externalAuthorization = actor === "model" ? input.externalAuthorization : undefined;
  if (actor !== "user" && !externalAuthorization && !isVerified(intentProof)) {
    throw new ManagementRefusal("记忆管理需要已核验的用户明确意图,运行权限不代表人工确认");
  }
  if (Number.isNaN(Date.parse(at))) throw new ManagementRefusal("无效的管理时间");
  return {
    actor,
    intentProof,
    ...(externalAuthorization && { externalAuthorization }),
    at: new Date(at).toISOString(),
    basis: actor === "user" ? "user_confirmed" : "explicit",
  };
}

function isVerified(proof: IntentProof | null): boolean {
  if (proof?.verified !== true) return false;
  const { sessionId, runId, messageId, quote } = proof;
  return [sessionId, runId, messageId, quote].every((text) => /\S/.test(text ?? ""));
}
