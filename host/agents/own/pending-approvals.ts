import {
  asApprovalId,
  asItemId,
  type ApprovalDecision,
  type ApprovalId,
  type ApprovalRequest,
} from "#harness";
import { messages } from "#language";
import { approvalActionText, refusal, type SessionSink } from "#sessions";
import type { ApprovalChannel, ToolApproval } from "./runtime/tool-runtime.ts";

type Outcome = Awaited<ReturnType<ApprovalChannel["ask"]>>;

/** What the agent has asked the user and waits for, however long it takes. */
export class PendingApprovals implements ApprovalChannel {
  readonly #sink: SessionSink;
  readonly #newId: () => string;
  readonly #waiting = new Map<ApprovalId, (outcome: Outcome) => void>();

  constructor(sink: SessionSink, newId: () => string) {
    this.#sink = sink;
    this.#newId = newId;
  }

  async ask(
    approval: ToolApproval,
    { runId, signal }: Parameters<ApprovalChannel["ask"]>[1],
  ): Promise<Outcome> {
    if (signal.aborted) return "cancelled";
    const id = asApprovalId(this.#newId());
    const { promise, resolve } = Promise.withResolvers<Outcome>();
    const onAbort = () => resolve("cancelled");
    this.#waiting.set(id, resolve);
    signal.addEventListener("abort", onAbort);
    try {
      const itemId = asItemId(this.#newId());
      const request = approvalRequest(id, approval);
      this.#sink.emit({ type: "approval/asked", runId, itemId, request });
      return await promise;
    } finally {
      signal.removeEventListener("abort", onAbort);
      this.#waiting.delete(id);
    }
  }

  decide(id: ApprovalId, { behavior }: ApprovalDecision): void {
    const settle = this.#waiting.get(id);
    if (!settle) throw refusal("approvalNotFound", id);
    settle(behavior === "allow" ? "allowed-once" : "rejected");
  }

  settleAll(outcome: Outcome): void {
    for (const settle of this.#waiting.values()) settle(outcome);
  }
}

function approvalRequest(
  id: ApprovalId,
  {
    toolName: name,
    title,
    description,
    input,
    callId,
    requestedPermissions,
    rememberKey,
  }: ToolApproval,
): ApprovalRequest {
  const text = messages(approvalActionText);
  return {
    id,
    provider: "kestrilon",
    name,
    kind: "tool",
    title,
    description,
    input,
    callId,
    requestedPermissions,
    // Its own id matches no other request: this consent is for one call.
    rememberKey: rememberKey ?? id,
    actions: [
      { id: "allow", label: text.allowOnce, tone: "primary" },
      ...(rememberKey ? [{ id: "allow-session", label: text.allowSession }] : []),
      { id: "deny", label: text.deny, tone: "danger" },
    ],
  };
}
