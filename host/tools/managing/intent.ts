import type { IntentProof, ManagementInput } from "#managing";
import type { MemoryToolName } from "#memory-tools";
import { nowIso } from "#store";
import type { MemoryToolContext } from "../context.ts";
import { ToolDeniedError } from "../denied.ts";

/** On whose word a model manages memories: the user's, checked in the session's own record. */
export type VerifiedManagement = ManagementInput & {
  actor: "model";
  intentProof: IntentProof;
  at: string;
};

/** Where the user speaks. */
export type Speaking = Pick<MemoryToolContext, "session" | "runId">;

/**
 * Refuses unless the user's current message really contains the words that the model quotes. What is
 * kept as proof comes from the session, never from the model.
 */
export function verifyManagementMessage(
  { session, runId }: Speaking,
  tool: MemoryToolName,
  { userMessageId, userQuote }: { userMessageId: string; userQuote: string },
): VerifiedManagement {
  const message = session?.currentUserMessage();
  const currentRunId = session?.currentRunId();
  const quote = userQuote.trim();
  if (
    !session ||
    !message ||
    !currentRunId ||
    (runId && runId !== currentRunId) ||
    userMessageId !== message.messageId ||
    !quote ||
    !message.text.includes(quote)
  ) {
    throw new ToolDeniedError(tool, "authorization", "请引用当前轮用户消息中的真实原话");
  }
  const { sessionId } = session;
  const { messageId, text } = message;
  const proof = { sessionId, runId: currentRunId, messageId, quote: text, verified: true };
  return { actor: "model", at: nowIso(), intentProof: proof };
}

/** Refuses a call that nobody has approved and that the session's mode doesn't approve by itself. */
export function requireApproval(
  { session }: MemoryToolContext,
  tool: MemoryToolName,
  input: unknown,
  refusal: string,
): void {
  const verdict = session?.hasAuthorization({ tool, input }) ?? "none";
  if (verdict === "none") throw new ToolDeniedError(tool, "authorization", refusal);
}
