import { refusal, RunStateError } from "../errors.ts";
import { SessionNotFoundError } from "../log/storage.ts";
import type { LiveSession } from "./live-session.ts";
import { closeWhenIdle } from "./open-agent.ts";

/**
 * Run starts, compactions and changes of the folder happen one after the other in a session. Each waits
 * for those before it, so it has to look again at what it may do.
 */
export async function inTurn<Result>(
  live: LiveSession,
  work: () => Promise<Result>,
): Promise<Result> {
  const turn = live.turn.then(work);
  live.turn = turn.catch(() => {});
  return asCommand(live, () => turn);
}

/** Counts as work of the session until it is done. */
export async function asCommand<Result>(
  live: LiveSession,
  work: () => Promise<Result>,
): Promise<Result> {
  live.commands++;
  try {
    return await work();
  } finally {
    live.commands--;
    closeWhenIdle(live);
  }
}

/** An archived chat has to be restored before anything new happens in it. */
export function requireActive(live: LiveSession): void {
  if (live.closing) throw new SessionNotFoundError(live.id);
  if (live.header.archivedAt) throw refusal("sessionArchived");
}

/** The host may hold back new work, for a backup for example. */
export function requireUnblocked(live: LiveSession): void {
  const reason = live.sessions.taskBlockReason();
  if (reason) throw new RunStateError("tasks_blocked", reason);
}
