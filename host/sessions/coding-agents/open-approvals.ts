import { randomUUID } from "node:crypto";
import {
  asApprovalId,
  asItemId,
  type ApprovalAction,
  type ApprovalDecision,
  type ApprovalId,
  type ApprovalRequest,
  type RunId,
} from "#harness";
import { messages } from "#language";
import { approvalActionText } from "../approval-texts.ts";
import { refusal } from "../errors.ts";
import type { SessionSink } from "../provider.ts";

/** What an agent asks the user, before it has an id. */
export type ApprovalCard = Omit<ApprovalRequest, "id">;

/** The buttons under a coding agent's request to use a tool. */
export function toolActions(): ApprovalAction[] {
  const text = messages(approvalActionText);
  return [
    { id: "allow", label: text.allow, tone: "primary" },
    { id: "allow-session", label: text.allowSession },
    { id: "deny", label: text.deny, tone: "danger" },
  ];
}

const WITHDRAWN: ApprovalDecision = {
  behavior: "deny",
  scope: "once",
  message: "已中断",
  interrupt: true,
};

/** What a coding agent has asked the user and waits for, however long it takes. */
export class OpenApprovals {
  readonly #sink: SessionSink;
  readonly #waiting = new Map<ApprovalId, (decision: ApprovalDecision) => void>();

  constructor(sink: SessionSink) {
    this.#sink = sink;
  }

  /** Resolves to the user's decision, or to a refusal that stops the turn when the signal fires first. */
  async ask(runId: RunId, card: ApprovalCard, signal: AbortSignal): Promise<ApprovalDecision> {
    if (signal.aborted) return WITHDRAWN;
    const id = asApprovalId(randomUUID());
    const { promise, resolve } = Promise.withResolvers<ApprovalDecision>();
    const withdraw = () => resolve(WITHDRAWN);
    this.#waiting.set(id, resolve);
    signal.addEventListener("abort", withdraw);
    try {
      const itemId = asItemId(randomUUID());
      this.#sink.emit({ type: "approval/asked", runId, itemId, request: { ...card, id } });
      return await promise;
    } finally {
      signal.removeEventListener("abort", withdraw);
      this.#waiting.delete(id);
    }
  }

  decide(id: ApprovalId, decision: ApprovalDecision): void {
    const settle = this.#waiting.get(id);
    if (!settle) throw refusal("approvalNotFound", id);
    settle(decision);
  }
}
