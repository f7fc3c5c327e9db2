import type { LiveSession, Sessions } from "./live-session.ts";
import { isAtWork } from "./open-agent.ts";

/** The most sessions that stay loaded, unless more are in use: the program may run for weeks. */
const MOST_LOADED = 30;

/** Lets go of the sessions at rest that were used longest ago; their logs are read again when they are needed. */
export function unloadRested(sessions: Sessions): void {
  // The last one was asked for just now.
  for (const live of [...sessions.loaded.values()].slice(0, -1)) {
    if (sessions.loaded.size <= MOST_LOADED) return;
    if (isAtRest(live)) unload(live);
  }
}

/** Nobody follows the session, and its log tells all that there is to know of it. */
const isAtRest = (live: LiveSession): boolean =>
  !isAtWork(live) &&
  !live.provider &&
  !live.opening &&
  !live.unstoredEnd &&
  !live.closing &&
  live.listeners.size === 0 &&
  live.view.run.queued.length === 0;

function unload(live: LiveSession): void {
  const { id, sessions } = live;
  live.closed = true;
  live.memory.rest();
  sessions.loaded.delete(id);
  sessions.resting.delete(id); // What the list knew of it is from before it was loaded.
}
