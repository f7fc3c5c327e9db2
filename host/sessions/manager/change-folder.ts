import type { SessionHeader } from "#harness";
import { refusal } from "../errors.ts";
import {
  chosenFolder,
  isFolderMissing,
  makeManagedFolder,
  managedFolder,
  removeManagedFolder,
} from "./folders.ts";
import type { LiveSession } from "./live-session.ts";
import { append, broadcastHeader, runningRun, updateHeader } from "./log-writer.ts";
import { closeAgent } from "./open-agent.ts";
import { crossBoundary } from "./settings.ts";
import { inTurn } from "./turns.ts";

/**
 * Gives the session another working folder, or with null its own. Agents bind their thread to the folder,
 * so it stays once a run was made in it, unless it is gone.
 */
export async function setCwd(live: LiveSession, cwd: string | null): Promise<SessionHeader> {
  requireIdle(live);
  return inTurn(live, async () => {
    requireIdle(live);
    const { header: before } = live;
    const isFresh = live.view.stats.runs === 0;
    const isMissing = isFolderMissing(before);
    if (!isFresh && !isMissing) throw refusal("cwdLocked");

    const next = cwd === null ? ownFolder(live) : chosenFolder(cwd);
    const cwdManaged = cwd === null;
    if (next === before.cwd && cwdManaged === before.cwdManaged && !before.cwdNeedsReconnect) {
      return before;
    }
    // A run that was taken back leaves no trace but the agent's thread, bound to the folder before.
    if (isMissing || before.externalRef !== null) crossBoundary(live, "cwd-changed");
    await closeAgent(live);
    updateHeader(live, { cwd: next, cwdManaged, cwdNeedsReconnect: false });
    live.header = { ...live.header, cwdMissing: false };
    append(live, [{ type: "session/cwd-changed", cwd: next, cwdManaged }]);
    broadcastHeader(live);
    if (before.cwdManaged && !cwdManaged) await removeManagedFolder(live.sessions, live.id);
    return live.header;
  });
}

function requireIdle(live: LiveSession): void {
  if (runningRun(live)) throw refusal("cwdRunning");
}

function ownFolder(live: LiveSession): string {
  const folder = managedFolder(live.sessions, live.id);
  if (!folder) throw refusal("noManagedCwd");
  makeManagedFolder(folder);
  return folder;
}
