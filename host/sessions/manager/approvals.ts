import type { ApprovalDecision, ApprovalId, ApprovalItem, ApprovalRequest } from "#harness";
import { refusal } from "../errors.ts";
import type { LiveSession } from "./live-session.ts";
import { append } from "./log-writer.ts";

/** Hands the user's answer to the agent that waits for it. */
export async function decide(
  live: LiveSession,
  approvalId: ApprovalId,
  decision: ApprovalDecision,
): Promise<void> {
  const approval = pendingApprovals(live).find(({ request }) => request.id === approvalId);
  const agent = live.provider;
  if (!approval || !agent) throw refusal("approvalNotFound", approvalId);
  const { runId, id: itemId, request } = approval;
  append(live, [
    {
      type: "approval/decided",
      runId,
      itemId,
      approvalId,
      decision: withoutSecrets(request, decision),
    },
  ]);
  await agent.decide(approvalId, decision);
}

export const pendingApprovals = ({ view: { run, transcript } }: LiveSession): ApprovalItem[] =>
  run.pendingApprovals.flatMap((id) => {
    const item = transcript.get(id);
    return item?.kind === "approval" ? [item] : [];
  });

const MASK = "••••••";

/** What the user entered masked is for the agent alone: neither the log nor a window shows it. */
function withoutSecrets(
  { questions = [] }: ApprovalRequest,
  decision: ApprovalDecision,
): ApprovalDecision {
  if (!decision.answers || !questions.some(({ secret }) => secret)) return decision;
  const answers = { ...decision.answers };
  for (const { id, secret } of questions) if (secret && answers[id]) answers[id] = [MASK];
  return { ...decision, answers };
}

/** Whether the user has allowed this tool, or what it asks to be remembered by, for the whole session. */
export function isAllowedForSession(live: LiveSession, request: ApprovalRequest): boolean {
  if (request.kind !== "tool") return false;
  const { transcript } = live.view;
  // What was allowed on the computer that a backup came from doesn't count on this one.
  const since = live.header.restoredAtSeq ?? 0;
  return live.events.some((event) => {
    if (event.type !== "approval/decided" || event.seq <= since) return false;
    const { behavior, scope } = event.decision;
    const item = transcript.get(event.itemId);
    return (
      behavior === "allow" &&
      scope === "session" &&
      item?.kind === "approval" &&
      keyOf(item.request) === keyOf(request)
    );
  });
}

const keyOf = ({ rememberKey, name }: ApprovalRequest) => rememberKey ?? name;
