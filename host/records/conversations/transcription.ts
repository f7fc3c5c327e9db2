import { randomUUID } from "node:crypto";
import { existsSync, openAsBlob, readFileSync } from "node:fs";
import { open, rm } from "node:fs/promises";
import { removeWhenFree, renameSyncWhenFree } from "#disk";
import { messages } from "#language";
import { probeDurationMs } from "../files/file-tasks.ts";
import { pipelineMessages } from "../messages.ts";
import { blobPath } from "../originals/originals.ts";
import type { Transcript } from "./transcripts.ts";

export type TranscriptionStatus = "uploading" | "submitted" | "running" | "reconnecting";

/** How a transcriber keeps its place in a recording, to go on there after a restart. */
export type TranscriptionState = {
  /** The checkpoint as last written, or null. */
  read(): Promise<unknown>;
  write(checkpoint: unknown): Promise<void>;
  /** Stores the finished transcript; from then on nothing can lose it. */
  complete(transcript: Transcript): Promise<void>;
  clear(): Promise<void>;
};

export type Transcriber = {
  transcribe(
    recording: {
      /** Read from the disk as it is consumed: a recording may be larger than the memory. */
      bytes: Blob;
      filename: string;
      mime: string;
      /** "source:" and the record's id. */
      ref?: string;
      /** Measures how long the recording lasts; null when its container does not tell. */
      probeDurationMs: () => Promise<number | null>;
    },
    options: {
      signal?: AbortSignal | undefined;
      onStatus?: ((status: TranscriptionStatus) => void) | undefined;
      state: TranscriptionState;
    },
  ): Promise<Transcript>;
  /**
   * Has the service delete its copy of a recording whose transcript is stored, if a checkpoint still
   * names one: the program was stopped between the two steps. Never fails.
   */
  release?(options: { signal?: AbortSignal | undefined; state: TranscriptionState }): Promise<void>;
};

let transcriber: Transcriber | null = null;

/** The desktop lends the transcriber with each library that it opens; without one no recording is accepted. */
export function setTranscriber(installed: Transcriber | null): void {
  transcriber = installed;
}

export function transcriptionAvailable(): boolean {
  return transcriber !== null;
}

export function transcriptionUnavailableText(): string {
  return messages(pipelineMessages).transcriptionUnavailable;
}

function transcriptPathFor(file: string): string {
  return `${file}.transcript.json`;
}

/** The stored transcript of a recording, or null while there is none. */
export function readTranscript(uri: string): Transcript | null {
  const stored = readJson(transcriptPathFor(blobPath(uri))) as Transcript | null;
  return Array.isArray(stored?.sentences) ? stored : null;
}

/** The transcript of a stored recording; only the first call sends the recording anywhere. */
export async function transcribeSource(
  uri: string,
  meta: { filename: string; mime: string; sourceId?: string | undefined },
  options: {
    signal?: AbortSignal | undefined;
    onStatus?: ((status: TranscriptionStatus) => void) | undefined;
  } = {},
): Promise<Transcript> {
  const stored = readTranscript(uri);
  const state = transcriptionState(uri);
  if (stored) {
    await transcriber?.release?.({ signal: options.signal, state });
    return stored;
  }
  if (!transcriber) throw new Error(transcriptionUnavailableText());

  const { filename, mime, sourceId } = meta;
  const file = blobPath(uri);
  if (!existsSync(file)) throw new Error(messages(pipelineMessages).recordingMissing);
  const recording = {
    bytes: await openAsBlob(file, { type: mime }),
    filename,
    mime,
    probeDurationMs: () => probeDurationMs({ name: filename, mime, path: file }, options.signal),
    ...(sourceId && { ref: `source:${sourceId}` }),
  };
  let isStored = false;
  const complete = async (transcript: Transcript) => {
    await state.complete(transcript);
    isStored = true;
  };
  const transcript = await transcriber.transcribe(recording, {
    ...options,
    state: { ...state, complete },
  });
  if (!isStored) await state.complete(transcript);
  return transcript;
}

export function transcriptionState(uri: string): TranscriptionState {
  const original = blobPath(uri);
  const checkpoint = `${original}.transcription.json`;
  return {
    read: async () => readJson(checkpoint),
    write: (value) => writeBeside(original, checkpoint, value),
    complete: (transcript) => writeBeside(original, transcriptPathFor(original), transcript),
    clear: () => removeWhenFree(checkpoint),
  };
}

function readJson(file: string): unknown {
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : null;
}

/**
 * Replaces a file beside an original whole, or writes nothing when the original has gone meanwhile:
 * what was said in a deleted recording must not come back.
 */
async function writeBeside(original: string, file: string, value: unknown): Promise<void> {
  if (!existsSync(original)) return;
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    const handle = await open(temporary, "wx", 0o600);
    try {
      await handle.writeFile(JSON.stringify(value));
      await handle.sync();
    } finally {
      await handle.close();
    }
    if (existsSync(original)) renameSyncWhenFree(temporary, file);
  } finally {
    await rm(temporary, { force: true });
  }
}
