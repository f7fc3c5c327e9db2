import { messages } from "#language";
import {
  pipelineMessages,
  transcribeSource,
  transcriptDoc,
  type TranscriptionStatus,
} from "#records";
import { nowIso, type SqliteStoreImpl } from "#store";
import type { EntryInput, IngestQueueEntry } from "./queue-entry.ts";

/** The text of a recording, transcribed now if it never was. The record learns its length and format. */
export async function textOfRecording(
  work: {
    store: SqliteStoreImpl;
    entry: IngestQueueEntry;
    signal: AbortSignal;
    onTranscribe: (status: TranscriptionStatus | null) => void;
  },
  { uri, mime, headerTitle }: NonNullable<EntryInput["audio"]>,
): Promise<string> {
  const { store, entry, signal, onTranscribe: onStatus } = work;
  const { sourceId, title, filename = title } = entry;
  onStatus("uploading");
  try {
    const transcript = await transcribeSource(
      uri,
      { filename, mime, sourceId },
      { signal, onStatus },
    );
    // A transcriber may answer although it was told to stop.
    if (signal.aborted) throw new Error(messages(pipelineMessages).cancelled);
    const { text, docFormat } = transcriptDoc(transcript, headerTitle ?? title);
    const { durationMs } = transcript;
    store.sources.update(sourceId, {
      docFormat,
      wordCount: text.length,
      ...(typeof durationMs === "number" && { durationSec: Math.round(durationMs / 1000) }),
      updatedAt: nowIso(),
    });
    if (!text.trim()) throw new Error(messages(pipelineMessages).noSpeech);
    return text;
  } finally {
    onStatus(null);
  }
}
