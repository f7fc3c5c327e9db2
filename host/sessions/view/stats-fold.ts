import type { SessionEvent, SessionStats } from "#harness";

export const initialStats: SessionStats = {
  runs: 0,
  userMessages: 0,
  assistantMessages: 0,
  toolCalls: 0,
  approvals: 0,
  inputTokens: 0,
  outputTokens: 0,
  costUsd: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  reasoningTokens: 0,
};

/** The sums after one event: the same value when the event adds nothing to them. */
export function statsAfter(stats: SessionStats, event: SessionEvent): SessionStats {
  switch (event.type) {
    case "run/started":
      return { ...stats, runs: stats.runs + 1 };
    case "message/user":
      return { ...stats, userMessages: stats.userMessages + 1 };
    case "message/assistant":
      return { ...stats, assistantMessages: stats.assistantMessages + 1 };
    case "tool/call":
      return { ...stats, toolCalls: stats.toolCalls + 1 };
    case "approval/asked":
      return { ...stats, approvals: stats.approvals + 1 };
    case "usage":
      return {
        ...stats,
        inputTokens: stats.inputTokens + event.inputTokens,
        outputTokens: stats.outputTokens + event.outputTokens,
        costUsd: stats.costUsd + (event.costUsd ?? 0),
        cacheReadTokens: stats.cacheReadTokens + (event.cacheReadTokens ?? 0),
        cacheWriteTokens: stats.cacheWriteTokens + (event.cacheWriteTokens ?? 0),
        reasoningTokens: stats.reasoningTokens + (event.reasoningTokens ?? 0),
      };
    case "run/interrupted":
      if (event.reason !== "retract") return stats;
      return {
        ...stats,
        runs: Math.max(0, stats.runs - 1),
        userMessages: Math.max(0, stats.userMessages - 1),
      };
    default:
      return stats;
  }
}
