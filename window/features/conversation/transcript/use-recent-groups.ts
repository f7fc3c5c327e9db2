import { useState } from "react";
import { groupId, type TranscriptGroup } from "./groups.ts";

/** Some turns fit into a frame of the screen; a whole long chat would stop the window for seconds. */
const IN_ONE_FRAME = 3;
const AT_OPENING = 15;
/** In pixels above what is in sight: older turns stand there before the user arrives. */
const AHEAD = 1500;

/** The chat's last turns, and more of the older ones, a few at a time, as the user comes near. */
export function useRecentGroups(groups: readonly TranscriptGroup[]) {
  const [oldest, setOldest] = useState<string>();
  const known = groups.findIndex((group) => groupId(group) === oldest);
  const start = known < 0 ? Math.max(0, groups.length - IN_ONE_FRAME) : known;
  const first = groups[start] && groupId(groups[start]);
  // What is drawn stays drawn while new turns come.
  if (first !== oldest) setOldest(first);
  return {
    recent: groups.slice(start),
    hasOlder: start > 0,
    /** How near the user has to come before the next ones are drawn. */
    ahead: groups.length - start < AT_OPENING ? 1e6 : AHEAD,
    showOlder: () => setOldest(groupId(groups[Math.max(0, start - IN_ONE_FRAME)]!)),
  };
}
