import {
  CLI_ASSISTANT_SPEAKER,
  cliSessionFilename,
  writeCliOrigin,
  type CliSession,
} from "#records";
import type { SqliteStoreImpl } from "#store";
import { holdRun } from "../held-runs.ts";
import { prepareSessionIngest } from "../prepare-session.ts";
import type { IngestQueueEntry } from "../queue-entry.ts";

export type ImportedSession = {
  sourceId: string;
  title: string;
  /** Null when the session holds nothing new. The run is held until `letGo`, which follows its job's start. */
  queued: { entry: IngestQueueEntry; letGo: () => void } | null;
};

/** Adds to a session's record what was said since its last import; the first import makes the record. */
export async function importCliSession(
  store: SqliteStoreImpl,
  session: CliSession,
  path: string,
): Promise<ImportedSession> {
  const { kind, cwd, title, startedAt, lines } = session;
  const { source, entry } = await prepareSessionIngest(store, {
    kind: "cli-session",
    filename: cliSessionFilename(session),
    title,
    startedAt,
    turns: lines,
    assistantSpeaker: CLI_ASSISTANT_SPEAKER[kind],
  });
  // A session has at least one line, so it has a record by now.
  const { sourceId } = source!;
  writeCliOrigin(store, sourceId, { kind, cwd, path });
  return { sourceId, title, queued: entry && { entry, letGo: holdRun(entry.runId) } };
}
