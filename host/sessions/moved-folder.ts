import { join } from "node:path";
import { withMoves, type SessionHeader } from "#harness";

/**
 * What changes in a header when the folder that holds the sessions' own folders has moved with the data folder or by
 * a restore: the session names files by where they were.
 */
export function movedTo(
  workspace: string,
  { sessionId, cwd, restorePaths }: SessionHeader,
): Pick<SessionHeader, "cwd" | "restorePaths"> {
  // Another system may have written the old path. It ends in the session's id, as the new one does.
  const from = cwd.slice(0, -1 - sessionId.length);
  return {
    cwd: join(workspace, sessionId),
    restorePaths: withMoves(restorePaths, [{ from, to: workspace }]),
  };
}
