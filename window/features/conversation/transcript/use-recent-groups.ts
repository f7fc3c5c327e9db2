import { useState } from "react";
import { groupId, type TranscriptGroup } from "./groups.ts";

/** Drawing a long chat whole would stop the window for seconds. */
const AT_ONCE = 15;

/** The chat's last turns, and more of the older ones whenever they are asked for. */
export function useRecentGroups(groups: readonly TranscriptGroup[]) {
  const [oldest, setOldest] = useState<string>();
  const known = groups.findIndex((group) => groupId(group) === oldest);
  const start = known < 0 ? Math.max(0, groups.length - AT_ONCE) : known;
  const first = groups[start] && groupId(groups[start]);
  // What is drawn stays drawn while new turns come.
  if (first !== oldest) setOldest(first);
  return {
    recent: groups.slice(start),
    hasOlder: start > 0,
    showOlder: () => setOldest(groupId(groups[Math.max(0, start - AT_ONCE)]!)),
  };
}
