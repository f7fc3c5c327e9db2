import type { RunFailKind } from "#publishing";
import type { IngestTally } from "#records";

/** One attempt at a run that is running already. */
export type ExtractRequest = {
  /** Whose library it is; extractions of one library share their slots. */
  userId: string;
  sourceId: string;
  runId: string;
  /** The run's generation when the attempt began; its present one when absent. */
  ingestGeneration?: number | undefined;
  /** Noted in the anchors of the chunks that this attempt stores. */
  uploadId: string;
  filename?: string | undefined;
  source: "text" | "image";
  /** Not needed by a run that goes on from stored chunks, see `readsStoredChunks`. */
  content?: string | undefined;
  imageUri?: string | undefined;
  imageMime?: string | undefined;
  /** An increment of a conversation: only the chunks from this ordinal on are new. */
  session?: { cursor: number } | undefined;
  /** The conversation in which the user asked to keep the material. */
  context?: string | undefined;
  /** A long table: the model reads this text in place of the whole one. */
  extractView?: { kind: "table_head"; rows: number; text: string } | undefined;
  signal?: AbortSignal | undefined;
  /** True while a model call waits for the connection to come back. */
  onConnection?: ((waiting: boolean) => void) | undefined;
  /** After each window of a run that has several. */
  onWindow?: ((done: number, total: number) => void) | undefined;
};

export type ExtractOutcome =
  | { status: "committed"; tally: IngestTally; summary: string }
  | {
      status: "failed";
      error: string;
      failKind?: RunFailKind;
      /** Another attempt has taken over the run: nothing may be written on behalf of this one. */
      stale?: true;
      tally: IngestTally;
    };
