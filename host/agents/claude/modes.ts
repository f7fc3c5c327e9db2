import type { ModeInfo, SessionEvent } from "#harness";
import { messages } from "#language";
import { claudeText } from "./texts.ts";

/** Claude Code's own permission modes. */
const CLAUDE_MODE_LIST = ["plan", "default", "acceptEdits", "auto", "bypassPermissions"] as const;
export type ClaudeMode = (typeof CLAUDE_MODE_LIST)[number];
export const CLAUDE_DEFAULT_MODE: ClaudeMode = "auto";

export const claudeMode = (id: string): ClaudeMode | undefined =>
  CLAUDE_MODE_LIST.find((mode) => mode === id);

export const claudeModes = (): ModeInfo[] =>
  CLAUDE_MODE_LIST.map((id) => ({
    id,
    ...messages(claudeText).modes[id],
    ...(id === "plan" && { tone: "plan" as const }),
    ...(id === "bypassPermissions" && { tone: "danger" as const }),
  }));

/**
 * The mode to return to after an approved plan. It is read from the log, because the user may have
 * switched to planning while no agent was open. Modes from before a restored backup don't count.
 */
export function modeBeforePlan(events: readonly SessionEvent[], restoredAtSeq = 0): ClaudeMode {
  const chosen = events.flatMap((event) =>
    "modeId" in event && event.seq > restoredAtSeq && event.modeId !== "plan" ? event.modeId : [],
  );
  return claudeMode(chosen.at(-1) ?? "") ?? CLAUDE_DEFAULT_MODE;
}

const EFFORTS = ["low", "medium", "high", "xhigh", "max"] as const;

/** Any other thinking option means Claude Code's own default. */
export const effortOf = (id: unknown) => EFFORTS.find((effort) => effort === id);
