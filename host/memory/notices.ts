import type { IngestAttachment, IngestRejectedRef, IngestSourceRef } from "#harness";
import type { ChangedIds, SqliteStoreImpl } from "#store";
import type { MemoryOrigin } from "#vocabulary";
import type { WriteOrigin } from "./write-origin.ts";

// The listeners belong to the process, not to one library: every notice names its library or session,
// and who listens passes over the others.

/** What one memory transaction changed. A revision that is not the next one means a missed notice. */
export type MemoryChangedEvent = {
  libraryId: string;
  revision: number;
  changed: ChangedIds;
  reason: string;
  /** When the transaction began. */
  at: string;
  /** Absent when no agent session caused the write. */
  origin?: WriteOrigin;
};

export type ProcessingFinishedNotice = {
  libraryId: string;
  jobId: string;
  /** Records of the job, and how many of their runs are in each state. */
  total: number;
  succeeded: number;
  failed: number;
  waiting: number;
  sources: { sourceId: string; title: string; runId: string; waitReason: string | null }[];
};

/** An agent session saved a text as a record. */
export type IngestRecordedNotice = {
  sessionId: string;
  sourceId: string;
  runId: string;
  title: string;
  status: "waiting" | "done";
  origin: MemoryOrigin;
};

/** An agent session put files into the memory; their records are being read. */
export type IngestJobRecordedNotice = {
  sessionId: string;
  jobId: string;
  title: string;
  sources: IngestSourceRef[];
  duplicates: IngestSourceRef[];
  rejected: IngestRejectedRef[];
  note: string;
  attachments: Omit<IngestAttachment, "path">[];
};

type Listener<Notice> = (notice: Notice) => void;

const memoryChanged = new Set<Listener<MemoryChangedEvent>>();
const processingFinished = new Set<Listener<ProcessingFinishedNotice>>();
const memoryCleared = new Set<Listener<string>>();
const libraryRebuilt = new Set<Listener<SqliteStoreImpl>>();
const ingestRecorded = new Set<Listener<IngestRecordedNotice>>();
const ingestJobRecorded = new Set<Listener<IngestJobRecordedNotice>>();

/** Every way to subscribe returns the way to unsubscribe. */
function subscription<Notice>(listeners: Set<Listener<Notice>>) {
  return (listener: Listener<Notice>): (() => void) => {
    const own: Listener<Notice> = (notice) => listener(notice);
    listeners.add(own);
    return () => void listeners.delete(own);
  };
}

export const onMemoryChanged = subscription(memoryChanged);
export const onProcessingFinished = subscription(processingFinished);
/** Called with the id of the library that was emptied. */
export const onMemoryCleared = subscription(memoryCleared);
/** Called with the empty library that has taken the place of the one that was set aside. */
export const onLibraryRebuilt = subscription(libraryRebuilt);
export const onIngestRecorded = subscription(ingestRecorded);
export const onIngestJobRecorded = subscription(ingestJobRecorded);

/** The write has happened: a listener that throws can't undo it, nor keep the others from hearing. */
function tell<Notice>(listeners: Iterable<Listener<Notice>>, notice: Notice, failure: string) {
  for (const listener of listeners) {
    try {
      listener(notice);
    } catch (error) {
      console.error(failure, error);
    }
  }
}

export function emitMemoryChanged(event: MemoryChangedEvent): void {
  tell([...memoryChanged], event, "[memory] onMemoryChanged listener threw:");
}

export function emitProcessingFinished(notice: ProcessingFinishedNotice): void {
  tell(processingFinished, notice, "[memory] processing observer failed:");
}

/**
 * Tells every listener, and then throws if any of them failed: the wipe must not report success while
 * traces of old memories stay.
 */
export function emitMemoryCleared(libraryId: string): void {
  const failures: unknown[] = [];
  for (const listener of memoryCleared) {
    try {
      listener(libraryId);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

export function emitLibraryRebuilt(store: SqliteStoreImpl): void {
  tell([...libraryRebuilt], store, "[memory] onLibraryRebuilt listener threw:");
}

export function emitIngestRecorded(notice: IngestRecordedNotice): void {
  tell([...ingestRecorded], notice, "[memory] onIngestRecorded listener threw:");
}

export function emitIngestJobRecorded(notice: IngestJobRecordedNotice): void {
  tell([...ingestJobRecorded], notice, "[memory] onIngestJobRecorded listener threw:");
}
