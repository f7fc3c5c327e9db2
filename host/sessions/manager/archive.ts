import type { SessionHeader } from "#harness";
import { refusal } from "../errors.ts";
import type { LiveSession } from "./live-session.ts";
import { broadcastHeader, updateHeader } from "./log-writer.ts";
import { isAtWork } from "./open-agent.ts";

/** Puts a session at rest away. Its log, files and folder stay. */
export function archive(live: LiveSession): SessionHeader {
  const { run, transcript } = live.view;
  // While an approval or a steer waits, its run is at work.
  if (isAtWork(live) || run.queued.length > 0 || transcript.compacting)
    throw refusal("sessionBusy");
  return setArchivedAt(live, live.header.archivedAt ?? live.sessions.now());
}

export const unarchive = (live: LiveSession): SessionHeader => setArchivedAt(live, null);

function setArchivedAt(live: LiveSession, archivedAt: number | null): SessionHeader {
  if (archivedAt !== (live.header.archivedAt ?? null)) {
    updateHeader(live, { archivedAt });
    broadcastHeader(live);
  }
  return live.header;
}
