// What the import page shows of a scan of the coding agents' session files.
import type {
  CliProject,
  CliScanProgress,
  CliScanSource,
  CliSessionItem,
  CliSessionKind,
} from "#api";

export const KIND_LABEL: Record<CliSessionKind, string> = {
  "claude-code": "Claude Code",
  codex: "Codex",
};

const THIRTY_DAYS_MS = 30 * 86_400_000;

/** By the path of a session's file, the record that it became. */
export type ImportMarks = ReadonlyMap<string, string>;

export const scanSource = (
  scan: CliScanProgress | undefined,
  kind: CliSessionKind,
): CliScanSource | undefined => scan?.[kind === "codex" ? "codex" : "claudeCode"];

export function sessionCountOf(scan: CliScanProgress | undefined, kind: CliSessionKind): number {
  return (
    scanSource(scan, kind)?.projects.reduce((sum, { sessions }) => sum + sessions.length, 0) ?? 0
  );
}

const within30d = (time: string | null, now: number) =>
  now - Date.parse(time ?? "") <= THIRTY_DAYS_MS;

/** A project's sessions within the range, those not yet imported first. */
export function visibleSessions(
  { sessions }: CliProject,
  range: "30d" | "all",
  now = Date.now(),
): CliSessionItem[] {
  return sessions
    .filter(({ lastAt }) => range === "all" || within30d(lastAt, now))
    .toSorted((a, b) => Number(a.importedSourceId !== null) - Number(b.importedSourceId !== null));
}

/** Until the user chooses, an agent without sessions gives way to one that has some. */
export function preferredKind(
  scan: CliScanProgress | undefined,
  current: CliSessionKind,
  isChosen: boolean,
): CliSessionKind {
  if (isChosen) return current;
  return (
    ([current, "claude-code", "codex"] as const).find((kind) => sessionCountOf(scan, kind) > 0) ??
    current
  );
}

/** The scan with the sessions marked that were imported after it had looked at them. */
export function withMarks(scan: CliScanProgress, marks: ImportMarks): CliScanProgress {
  if (!marks.size) return scan;
  const markedSession = (session: CliSessionItem) => ({
    ...session,
    importedSourceId: session.importedSourceId ?? marks.get(session.path) ?? null,
  });
  const marked = (source: CliScanSource) => ({
    ...source,
    projects: source.projects.map((project) => ({
      ...project,
      sessions: project.sessions.map(markedSession),
    })),
  });
  return { ...scan, claudeCode: marked(scan.claudeCode), codex: marked(scan.codex) };
}
