import { setImmediate } from "node:timers/promises";
import type { SessionId } from "#harness";
import { SessionNotFoundError } from "../log/storage.ts";
import { removeManagedFolder } from "./folders.ts";
import type { LiveSession, Sessions } from "./live-session.ts";
import { notify } from "./log-writer.ts";
import { logged } from "./logged.ts";
import { abort } from "./messages.ts";
import { closeAgent } from "./open-agent.ts";
import { saveUnfinished } from "./run.ts";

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
  await sessions.attachments?.removeSession(id);
  if (header.cwdManaged && !sessions.closing) await removeManagedFolder(sessions, id);
  await removeLog(sessions, id);
}

/** A long log goes part by part, between other work; what an exit leaves of it, at the next start. */
export async function removeLog(sessions: Sessions, deleted: SessionId): Promise<void> {
  while (!sessions.closing && sessions.storage.removeEvents(deleted)) await setImmediate();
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
      saveUnfinished(live);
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
