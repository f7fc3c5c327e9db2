import { abort } from "./messages.ts";
import { removeManagedFolder } from "./folders.ts";
import type { LiveSession, Sessions } from "./live-session.ts";
import { notify } from "./log-writer.ts";
import { logged } from "./logged.ts";
import { closeAgent } from "./open-agent.ts";
import { saveUnfinished } from "./run.ts";

/** Stops the session's run and agent, and removes everything that is the session's own. */
export async function deleteSession(live: LiveSession): Promise<void> {
  const { sessions, id } = live;
  live.closing = true;
  logged("the run of a deleted session could not be ended", () => abort(live));
  await closeAgent(live);
  if (live.closed) return;
  close(live);
  sessions.storage.deleteSession(id);
  notify(sessions, { type: "deleted", sessionId: id });
  await sessions.attachments?.removeSession(id);
  if (live.header.cwdManaged) await removeManagedFolder(sessions, id);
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
