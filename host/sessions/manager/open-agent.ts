import { existsSync } from "node:fs";
import type { Attachment } from "#harness";
import type { ResolvedAttachment } from "../attachments/attachment-notes.ts";
import { refusal } from "../errors.ts";
import type { ProviderSession } from "../provider.ts";
import { requireProvider } from "./agents.ts";
import type { LiveSession } from "./live-session.ts";
import { runningRun } from "./log-writer.ts";
import { sinkFor } from "./sink.ts";

/** The session's agent, opened when there is none. */
export async function ensureAgent(live: LiveSession): Promise<ProviderSession> {
  if (live.idleTimer) clearTimeout(live.idleTimer);
  if (live.provider) return live.provider;
  live.opening ??= open(live).finally(() => (live.opening = null));
  return live.opening;
}

async function open(live: LiveSession): Promise<ProviderSession> {
  const agent = await requireProvider(live.sessions, live.header.provider).open({
    header: live.header,
    currentHeader: () => live.header,
    sink: sinkFor(live),
    memory: { token: live.memory.token, auth: live.memory.auth },
    events: () => live.events,
    resolveAttachment: (attachment) => resolveAttachment(live, attachment),
  });
  live.provider = agent;
  return agent;
}

/** Ends the session's agent, also one that is only being opened. Never fails. */
export async function closeAgent(live: LiveSession): Promise<void> {
  if (live.idleTimer) clearTimeout(live.idleTimer);
  await live.opening?.catch(() => {});
  const agent = live.provider;
  live.provider = null;
  if (agent) await dispose(agent);
}

async function dispose(agent: ProviderSession): Promise<void> {
  try {
    await agent.dispose();
  } catch (error) {
    console.error("[harness] provider dispose failed:", error);
  }
}

/** Whether something of the session goes on that closing its agent would cut. */
export const isAtWork = (live: LiveSession): boolean =>
  runningRun(live) !== null || live.commands > 0 || live.settling !== null;

/** Closes the agent once the session has rested long enough. */
export function closeWhenIdle(live: LiveSession): void {
  const { idleTimeoutMs } = live.sessions;
  if (live.idleTimer) clearTimeout(live.idleTimer);
  if (idleTimeoutMs <= 0 || live.closing || !live.provider) return;
  live.idleTimer = setTimeout(() => {
    // Whatever is going on sets a new timer at its end.
    if (!isAtWork(live)) void closeAgent(live);
  }, idleTimeoutMs).unref();
}

/** An attachment with the paths at which an agent finds it. */
export function resolveAttachment(live: LiveSession, attachment: Attachment): ResolvedAttachment {
  const { attachments } = live.sessions;
  if (!attachments) throw refusal("attachmentsUnavailable");
  const textPath = attachments.textPath(live.id, attachment);
  return {
    ...attachment,
    path: attachments.path(live.id, attachment),
    ...(existsSync(textPath) ? { textPath } : {}),
  };
}
