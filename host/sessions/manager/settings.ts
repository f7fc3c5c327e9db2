import type { SessionEventOf } from "#harness";
import type { AppliesNextTurn, ProviderSession } from "../provider.ts";
import { requireMode, requireProvider } from "./agents.ts";
import type { LiveSession } from "./live-session.ts";
import { append, broadcastHeader, updateHeader } from "./log-writer.ts";

const atOnce: AppliesNextTurn = { appliesNextTurn: false };

/** Waits for an agent that is being opened: it was given the old settings. */
async function openAgent(live: LiveSession): Promise<ProviderSession | null> {
  await live.opening?.catch(() => {});
  return live.provider;
}

/** The model is not checked here: the run that uses it says what is wrong with it. */
export async function setModel(
  live: LiveSession,
  model: string | null,
  thinkingOptionId: string | null,
): Promise<AppliesNextTurn> {
  const { header } = live;
  if (model === header.model && thinkingOptionId === header.thinkingOptionId) return atOnce;
  const agent = await openAgent(live);
  const applied = (await agent?.setModel?.(model, thinkingOptionId)) ?? atOnce;
  updateHeader(live, { model, thinkingOptionId });
  append(live, [{ type: "session/model-changed", model, thinkingOptionId }]);
  broadcastHeader(live);
  return applied;
}

export async function setMode(live: LiveSession, modeId: string): Promise<AppliesNextTurn> {
  requireMode(requireProvider(live.sessions, live.header.provider), modeId);
  if (modeId === live.header.modeId) return atOnce;
  const agent = await openAgent(live);
  const applied = (await agent?.setMode?.(modeId)) ?? atOnce;
  applyMode(live, modeId);
  return applied;
}

/** Records a mode that the agent has taken, or takes when it opens. */
export function applyMode(live: LiveSession, modeId: string): void {
  if (modeId === live.header.modeId) return;
  updateHeader(live, { modeId, restoreModeReset: false });
  append(live, [{ type: "session/mode-changed", modeId }]);
  broadcastHeader(live);
}

/** Whether the session may read memories that the user keeps for reference only. */
export function setSoftOnly(live: LiveSession, allowed: boolean): void {
  if (allowed === live.view.run.softOnlyAllowed) return;
  append(live, [{ type: "memory/soft-only-allowed", allowed }]);
  if (!allowed) live.memory.softOnlyEnded();
}

/** Nothing before this point reaches the agent any more. */
export function crossBoundary(
  live: LiveSession,
  reason: SessionEventOf<"context/boundary">["reason"],
): void {
  const generation = live.header.contextGeneration + 1;
  updateHeader(live, { contextGeneration: generation, externalRef: null });
  append(live, [{ type: "context/boundary", generation, reason }]);
  broadcastHeader(live);
}
