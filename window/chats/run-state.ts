import type {
  ApprovalItem,
  ContextUsage,
  FollowupItem,
  PendingSteer,
  SessionId,
  Snapshot,
} from "#harness";

/** What the rest of the window knows of the open chat: its composer, chips and questions follow it. */
export interface AgentRunState {
  /** The chat that is loaded, which may not yet be the one that was asked for. */
  sessionId: SessionId | null;
  archivedAt: number | null;
  running: boolean;
  pendingSteers: PendingSteer[];
  modeId: string | null;
  provider: string | null;
  model: string | null;
  thinkingOptionId: string | null;
  queued: FollowupItem[];
  contextUsage: ContextUsage | null;
  cwd: string | null;
  cwdManaged: boolean;
  runs: number;
  /** What waits for the user's answer, in the order asked. */
  approvals: ApprovalItem[];
}

export const EMPTY_AGENT_RUN: AgentRunState = {
  sessionId: null,
  archivedAt: null,
  running: false,
  pendingSteers: [],
  modeId: null,
  provider: null,
  model: null,
  thinkingOptionId: null,
  queued: [],
  contextUsage: null,
  cwd: null,
  cwdManaged: true,
  runs: 0,
  approvals: [],
};

export function agentRunState({ sessionId, header, run, stats, transcript }: Snapshot) {
  const { archivedAt = null, modeId, provider, model, thinkingOptionId, cwd, cwdManaged } = header;
  return {
    sessionId,
    archivedAt,
    running: run.status === "running",
    pendingSteers: run.pendingSteers,
    modeId,
    provider,
    model,
    thinkingOptionId,
    queued: run.queued,
    contextUsage: run.contextUsage,
    cwd,
    cwdManaged,
    runs: stats.runs,
    approvals: transcript.filter(
      (item): item is ApprovalItem => item.kind === "approval" && item.status === "pending",
    ),
  } satisfies AgentRunState;
}

/** Why nothing can be sent to the chosen chat now; null for a chat still to be made. */
export function sessionSendBlock(
  chosen: string | null | undefined,
  { sessionId, archivedAt }: Pick<AgentRunState, "sessionId" | "archivedAt">,
): "loading" | "archived" | null {
  if (!chosen) return null;
  if (chosen !== sessionId) return "loading";
  return archivedAt === null ? null : "archived";
}
