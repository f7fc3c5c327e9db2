import { win32 } from "node:path";
import type { CliProject, CliSessionItem, CliSessionKind } from "#api";
import { messages } from "#language";
import { cliSessionFilename, joinTurns, pipelineMessages, type CliSession } from "#records";

/** What a scan keeps of a session: no turn of it. */
export type ListedSession = {
  kind: CliSessionKind;
  cwd: string;
  /** Of the record that an import makes. */
  filename: string;
  item: Omit<CliSessionItem, "importedSourceId">;
};

const isoOf = (time: number | null) => (time === null ? null : new Date(time).toISOString());

export function listedSession(session: CliSession, path: string, sizeBytes: number): ListedSession {
  const { kind, id, title, lines, cwd, startedAt, lastAt } = session;
  const turns = joinTurns(lines);
  const item = {
    id,
    path,
    // A title that was cut from a message would keep all of that message in memory.
    title: structuredClone(title),
    startedAt: isoOf(startedAt),
    lastAt: isoOf(lastAt),
    turns: turns.length,
    chars: turns.reduce((sum, { text }) => sum + text.length, 0),
    sizeBytes,
  };
  return { kind, cwd: cwd ?? "", filename: cliSessionFilename(session), item };
}

function newestFirst(a: ListedSession, b: ListedSession): number {
  const [first, second] = [a.item.lastAt ?? "", b.item.lastAt ?? ""];
  return Number(first < second) - Number(first > second);
}

/** Sessions by working folder, the newest first in both. `records` gives the imported ones by file name. */
export function groupProjects(
  sessions: readonly ListedSession[],
  records: ReadonlyMap<string, string>,
): CliProject[] {
  const { untitledSession, unknownDirectory } = messages(pipelineMessages);
  const byFolder = Map.groupBy(sessions.toSorted(newestFirst), ({ cwd }) => cwd);
  return [...byFolder].map(([cwd, own]) => ({
    cwd,
    // The Windows rules know both separators.
    name: win32.basename(cwd) || cwd || unknownDirectory,
    lastAt: own[0]!.item.lastAt,
    sessions: own.map((session) => ({
      ...session.item,
      title: session.item.title || untitledSession,
      importedSourceId: records.get(session.filename) ?? null,
    })),
  }));
}
