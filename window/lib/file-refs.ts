/** A file that the file pane can show. */
export type FileRef =
  | { kind: "source"; sourceId: string }
  | { kind: "attachment"; sessionId: string; attachmentId: string }
  /** A file of a chat's working folder; `diff` opens it at the agent's changes. */
  | { kind: "output"; sessionId: string; path: string; diff: boolean };

/** An open tab: a reference in its written form, and the passage to mark in it. */
export interface FileTab {
  file: string;
  hit?: string | undefined;
}

export const sourceRef = (sourceId: string): FileRef => ({ kind: "source", sourceId });

export const attachmentRef = (sessionId: string, attachmentId: string): FileRef => ({
  kind: "attachment",
  sessionId,
  attachmentId,
});

export const outputRef = (sessionId: string, path: string, diff = false): FileRef => ({
  kind: "output",
  sessionId,
  path,
  diff,
});

export function formatFileRef(ref: FileRef): string {
  if (ref.kind === "source") return `source:${ref.sourceId}`;
  if (ref.kind === "attachment") return `att:${ref.sessionId}:${ref.attachmentId}`;
  return `${ref.diff ? "outdiff" : "out"}:${ref.sessionId}:${ref.path}`;
}

/** Record ids and paths may hold colons; a session's id holds none. */
export function parseFileRef(raw: string | undefined): FileRef | null {
  const [, sourceId] = /^source:(.+)$/s.exec(raw ?? "") ?? [];
  if (sourceId) return sourceRef(sourceId);
  const [, prefix, sessionId, rest] = /^(att|out|outdiff):([^:]+):(.+)$/s.exec(raw ?? "") ?? [];
  if (!sessionId || !rest) return null;
  return prefix === "att"
    ? attachmentRef(sessionId, rest)
    : outputRef(sessionId, rest, prefix === "outdiff");
}

/** An output and the view of its changes share one tab. */
export const fileTabId = (file: string): string => file.replace(/^outdiff:/, "out:");

/** The tabs with one more; a file that has a tab already keeps its place. */
export function withTab(tabs: readonly FileTab[], tab: FileTab): FileTab[] {
  return [...new Map([...tabs, tab].map((one) => [fileTabId(one.file), one])).values()];
}

/** The open tabs, the active file among them; none while no file is active. */
export function fileTabsOf(search: {
  file?: string;
  fileHit?: string;
  fileTabs?: FileTab[];
}): FileTab[] {
  const { file, fileHit: hit, fileTabs = [] } = search;
  if (!file || !parseFileRef(file)) return [];
  return withTab(
    fileTabs.filter((tab) => parseFileRef(tab.file)),
    { file, hit },
  );
}
