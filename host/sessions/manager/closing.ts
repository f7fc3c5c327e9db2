import { setImmediate } from "node:timers/promises";
import type { SessionId } from "#harness";
import { refusal } from "../errors.ts";
import { SessionNotFoundError } from "../log/storage.ts";
import { removeManagedFolder } from "./folders.ts";
import type { LiveSession, Sessions } from "./live-session.ts";
import { append, notify } from "./log-writer.ts";
import { logged } from "./logged.ts";
import { abort } from "./messages.ts";
import { closeAgent } from "./open-agent.ts";
import { unfinishedReplies } from "./run.ts";

/** Stops the session's run and agent, and removes everything that is the session's own. */
export async function deleteSession(sessions: Sessions, id: SessionId): Promise<void> {
  // A log that cannot be read keeps its session from being opened, not from being deleted.
  await sessions.loading.get(id)?.catch(() => {});
  const live = sessions.loaded.get(id);
  if (live) {
    live.closing = true;
    logged("the run of a deleted session could not be ended", () => abort(live));
    await closeAgent(live);
    if (live.closed) return;
    close(live);
  }
  const header = sessions.closing ? null : sessions.storage.getSession(id);
  if (!header) throw new SessionNotFoundError(id);
  sessions.storage.deleteSession(id);
  sessions.resting.delete(id);
  notify(sessions, { type: "deleted", sessionId: id });
  await removeRest(sessions, id, header.cwdManaged).catch((error: NodeJS.ErrnoException) => {
    throw error.path ? refusal("filesLeft", error.path) : error;
  });
}

/** The log goes last: after an exit, what is left of it makes the next start finish the deletion. */
async function removeRest(sessions: Sessions, deleted: SessionId, hasOwnFolder: boolean) {
  try {
    await sessions.attachments?.removeSession(deleted);
  } finally {
    // Also when another program holds an attachment: the user is told that only this one is left.
    if (hasOwnFolder && !sessions.closing) await removeManagedFolder(sessions, deleted);
  }
  // A long one goes part by part, between other work.
  while (!sessions.closing && sessions.storage.removeEvents(deleted)) await setImmediate();
}

/** Removes what an exit has left of a deleted session. */
export const finishDeletion = (sessions: Sessions, deleted: SessionId): Promise<void> =>
  removeRest(sessions, deleted, hadOwnFolder(sessions, deleted));

/** Whether the session never had a chosen folder, which could lie in its own; false when that can't be told. */
function hadOwnFolder({ storage }: Sessions, deleted: SessionId): boolean {
  try {
    const types = ["session/created", "session/cwd-changed"] as const;
    const [first, ...changes] = storage.readEvents(deleted, { types });
    return first?.type === "session/created" && changes.length === 0;
  } catch {
    return false;
  }
}

/**
 * Stops all agents at once. What they and the user have said by now is stored; the ends of the runs are
 * written when the library opens again.
 */
export async function dispose(sessions: Sessions): Promise<void> {
  sessions.closing = true;
  sessions.observers.clear();
  await Promise.allSettled(sessions.loading.values());
  const all = [...sessions.loaded.values()];
  for (const live of all) live.closing = true;
  for (const live of all) {
    logged("a run could not be saved before the exit", () => {
      live.abort?.abort();
      if (live.streaming.size > 0) append(live, unfinishedReplies(live));
    });
    close(live);
  }
  await Promise.all(all.map(closeAgent));
}

function close(live: LiveSession): void {
  live.closed = true;
  live.listeners.clear();
  live.memory.close();
  live.sessions.loaded.delete(live.id);
}
