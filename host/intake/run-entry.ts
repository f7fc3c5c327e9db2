import { diskFullText } from "#disk";
import { EngineUnavailableError, engineWaitReason } from "#engine";
import { readsStoredChunks, runExtract, stageContent, type ExtractOutcome } from "#extraction";
import { messages } from "#language";
import { withWriteOrigin } from "#memory";
import {
  failRun,
  markWaiting,
  requireRun,
  runEngine,
  startRun,
  type Run,
  type RunFailKind,
} from "#publishing";
import {
  chunkedHashOf,
  pipelineMessages,
  stampFailed,
  zeroTally,
  type IngestTally,
  type TranscriptionStatus,
} from "#records";
import { newId, type SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { attemptRun, LIBRARY_CLOSED } from "./attempts.ts";
import { setWaitingNetwork } from "./network-waits.ts";
import { announceParkedText } from "./parked-text.ts";
import type { EntryInput, IngestQueueEntry } from "./queue-entry.ts";
import { safely } from "./safely.ts";
import { textOfRecording } from "./transcribe-entry.ts";
import { storeFailureLater } from "./unstored-failures.ts";

/** "held": the run waits for a model. */
export type EntryOutcome =
  | { ok: true; tally: IngestTally }
  | { ok: "held" }
  | { ok: false; error: string };

type Attempt = {
  store: SqliteStoreImpl;
  userId: string;
  uploadId: string;
  entry: IngestQueueEntry;
  signal: AbortSignal;
  onTranscribe: (status: TranscriptionStatus | null) => void;
  onWindow: ((done: number, total: number) => void) | undefined;
  onConnection: (waiting: boolean) => void;
};

/**
 * Reads one record; failures are an outcome too. While another attempt at the same run is under way
 * this one waits, and then does only what that left to do.
 */
export async function runEntry(
  store: SqliteStoreImpl,
  userId: string,
  entry: IngestQueueEntry,
  onTranscribe?: (status: TranscriptionStatus | null) => void,
  onWindow?: (done: number, total: number) => void,
  onConnection?: (waiting: boolean) => void,
): Promise<EntryOutcome> {
  let isOffline = false;
  const noteNetwork = (now: boolean) => {
    if (now !== isOffline) setWaitingNetwork(entry.sourceId, now);
    isOffline = now;
  };
  const watch = {
    onTranscribe(status: TranscriptionStatus | null) {
      noteNetwork(status === "reconnecting");
      onTranscribe?.(status);
    },
    onWindow,
    onConnection(waiting: boolean) {
      noteNetwork(waiting);
      onConnection?.(waiting);
    },
  };
  try {
    return await attemptRun(store, entry.runId, (signal) =>
      attempt({ store, userId, uploadId: newId("ingest"), entry, signal, ...watch }),
    );
  } finally {
    noteNetwork(false);
    await store.log.catchUp();
  }
}

async function attempt(work: Attempt): Promise<EntryOutcome> {
  const { store, entry } = work;
  const { runId } = entry;
  let generation: number | undefined;
  try {
    const run = requireRun(store, runId);
    generation = run.ingestGeneration;
    const settled =
      endedOutcome(run) ??
      (await heldWithoutModel(work)) ??
      // It may have been cancelled meanwhile.
      endedOutcome(requireRun(store, runId));
    if (settled) return settled;

    const started = startRun(store, runId);
    generation = started.ingestGeneration;
    // What a chat has said or saved itself is no news to it.
    const sessionId = store.sources.get(entry.sourceId)?.originSessionId;
    const origin = sessionId ? { sessionId } : null;
    const outcome = await withWriteOrigin(origin, () => extract(work, started));
    if (outcome.status === "committed") return { ok: true, tally: outcome.tally };
    const error = outcome.error || messages(pipelineMessages).failed;
    if (!outcome.stale) recordFailure(work, generation, error, outcome.failKind);
    return { ok: false, error };
  } catch (thrown) {
    if (thrown instanceof EngineUnavailableError) {
      // The model went away while the run waited for its turn to be extracted.
      safely("标记等待模型", () => markWaiting(store, runId, "no_model"));
      return { ok: "held" };
    }
    const error = diskFullText(thrown) ?? messageOf(thrown);
    recordFailure(work, generation, error);
    return { ok: false, error };
  }
}

/** What an attempt has to say of a run that is over: nothing is read again, nothing written. */
function endedOutcome({ status, error }: Run): EntryOutcome | null {
  const text = messages(pipelineMessages);
  if (status === "done") return { ok: true, tally: zeroTally() };
  if (status === "failed") return { ok: false, error: error ?? text.failed };
  if (status === "cancelled") return { ok: false, error: text.cancelled };
  return null;
}

/** Parks the run when no model answers. Its text is stored all the same, so that the record shows it. */
async function heldWithoutModel(work: Attempt): Promise<EntryOutcome | null> {
  const { store, entry, uploadId } = work;
  const { runId, sourceId } = entry;
  const waitReason = () => engineWaitReason(runEngine(store, runId));
  if (!(await waitReason())) return null;

  const content = await unstoredText(work);
  if (content) {
    await stageContent(store, sourceId, uploadId, content);
    announceParkedText(store, sourceId);
  }
  // Storing takes its time, in which a model may have been set.
  const reason = await waitReason();
  if (!reason) return null;
  markWaiting(store, runId, reason);
  return { ok: "held" };
}

async function unstoredText({ store, entry }: Attempt): Promise<string | undefined> {
  const source = store.sources.get(entry.sourceId);
  if (entry.session || (source && chunkedHashOf(source))) return undefined;
  return (await inputOf(entry)).content;
}

async function inputOf(entry: IngestQueueEntry): Promise<EntryInput> {
  return entry.load ? entry.load() : entry;
}

async function extract(work: Attempt, run: Run): Promise<ExtractOutcome> {
  const { store, entry } = work;
  const { runId, sourceId, ingestGeneration } = run;
  const request = {
    userId: work.userId,
    uploadId: work.uploadId,
    runId,
    sourceId,
    ingestGeneration,
    filename: entry.filename,
    context: entry.context,
    session: entry.session,
    source: "text" as const,
    signal: work.signal,
    onWindow: work.onWindow,
    onConnection: work.onConnection,
  };
  // Their text is stored already.
  if (entry.session || readsStoredChunks(store, run)) return runExtract(store, request);

  const { audio, image, content, extractView }: EntryInput = await inputOf(entry);
  if (image) {
    const { uri: imageUri, mime: imageMime } = image;
    return runExtract(store, { ...request, source: "image", imageUri, imageMime });
  }
  const text = audio ? await textOfRecording(work, audio) : content;
  if (!text) throw new Error(messages(pipelineMessages).noText);
  return runExtract(store, { ...request, content: text, extractView });
}

/**
 * Fails the run, unless it ended or went over to somebody else while this attempt was at work. A failure that
 * can't be stored, as on a full disk, is stored as soon as it can.
 */
function recordFailure(
  { store, entry, signal }: Attempt,
  generation: number | undefined,
  error: string,
  failKind: RunFailKind | null = null,
): void {
  if (signal.reason === LIBRARY_CLOSED) return;
  const write = () =>
    store.transaction(() => {
      const run = store.runs.getRun(entry.runId);
      if (!run || endedOutcome(run) || run.ingestGeneration !== generation) return true;
      failRun(store, entry.runId, error, failKind);
      stampFailed(store, entry.sourceId, error, failKind);
      return true;
    });
  if (!safely("run failed", write)) storeFailureLater(store, entry.runId, error, write);
}
