import { join } from "node:path";
import { restoredPath, SessionHeader, type EventBody, type PathMapping } from "#harness";
import { openDatabase } from "#store";
import { requirePathComponent } from "../path-component.ts";
import { isReadable, markCurrentFormat, storedFormat } from "./storage-file.ts";

/** Where a profile's folders lay on the machine that the backup was taken on. */
export interface PreviousLocations {
  harness: string;
  workspace: string;
  harnessReal?: string | undefined;
  workspaceReal?: string | undefined;
}

/**
 * Makes a staged copy of the session logs fit for this machine before it is installed. Each session gives up the old
 * machine's threads, permissions and chosen folder, and its log tells the agent so. All sessions are rewritten or none.
 */
export function prepareRestoredSessions(
  path: string,
  workspace: string,
  previous: PreviousLocations,
  harness: string,
): void {
  if (!isReadable(storedFormat(path))) throw new Error("backup_version");
  const moves = relocations(workspace, previous, harness);
  const database = openDatabase(path);
  try {
    database.transaction(() => {
      markCurrentFormat(database);
      const lastSeq = database.prepare<{ seq: number }>(
        "SELECT coalesce(max(seq), 0) AS seq FROM events WHERE session_id = ?",
      );
      const setHeader = database.prepare("UPDATE sessions SET header = ? WHERE session_id = ?");
      const addEvent = database.prepare(
        "INSERT INTO events (session_id, seq, ts, parent_seq, body) VALUES (?, ?, ?, ?, ?)",
      );
      const now = Date.now();
      for (const row of database.prepare<{ header: string }>("SELECT header FROM sessions").all()) {
        const old = SessionHeader.parse(JSON.parse(row.header));
        const last = lastSeq.get(old.sessionId)?.seq ?? 0;
        const header = restoredHeader(old, workspace, moves, last);
        setHeader.run(JSON.stringify(header), header.sessionId);
        for (const [index, body] of restoreMarks(header).entries()) {
          const seq = last + index + 1;
          addEvent.run(
            header.sessionId,
            seq,
            now,
            seq === 1 ? null : seq - 1,
            JSON.stringify(body),
          );
        }
      }
    });
  } finally {
    database.close();
  }
}

function relocations(
  workspace: string,
  previous: PreviousLocations,
  harness: string,
): PathMapping[] {
  return [
    { from: previous.workspace, to: workspace },
    { from: previous.workspaceReal ?? "", to: workspace },
    { from: previous.harness, to: harness },
    { from: previous.harnessReal ?? "", to: harness },
  ].filter(({ from, to }) => from && from !== to);
}

function restoredHeader(
  old: SessionHeader,
  workspace: string,
  moves: PathMapping[],
  restoredAtSeq: number,
): SessionHeader {
  requirePathComponent(old.sessionId);
  // An earlier restore's mappings stay, led on to where their targets lie now.
  const paths = new Map<string, string>();
  for (const { from, to } of old.restorePaths ?? []) paths.set(from, restoredPath(to, moves));
  for (const { from, to } of moves) paths.set(from, to);
  return {
    ...old,
    restoredAtSeq,
    cwdNeedsReconnect: !old.cwdManaged,
    restoreModeReset: true,
    restorePaths: [...paths].map(([from, to]) => ({ from, to })),
    cwd: old.cwdManaged ? join(workspace, old.sessionId) : old.cwd,
    externalRef: null,
  };
}

function restoreMarks(header: SessionHeader): EventBody[] {
  const contextNote = [
    "[Backup restore context] This conversation was restored from a backup.",
    "The existing conversation and tool calls are history and already completed; do not repeat them automatically.",
    `The current working directory is ${header.cwd}.`,
    ...(header.cwdNeedsReconnect
      ? ["The external project must be reconnected before anything is executed."]
      : []),
    `Historical absolute file paths can be read at the restored locations: ${JSON.stringify(header.restorePaths)}.`,
    "Previous execution permissions have been reset.",
  ].join(" ");
  return [
    {
      type: "ext/kestrilon/restored",
      data: { reason: "backup", permissionsReset: true, contextNote },
    },
    { type: "memory/soft-only-allowed", allowed: false },
  ];
}
