import type { ParsedDoc } from "#records";

/** What is read of a record: one of the three. */
export type EntryInput = {
  content?: string | undefined;
  /** The head of a long table, which the model reads in place of `content`. */
  extractView?: ParsedDoc["extractView"];
  image?: { uri: string; mime: string } | undefined;
  /** `headerTitle`: the title in the head of an earlier transcript, so that a new text is the same. */
  audio?: { uri: string; mime: string; headerTitle?: string | undefined } | undefined;
};

/** One run's place in the line of a job. */
export type IngestQueueEntry = EntryInput & {
  sourceId: string;
  runId: string;
  title: string;
  filename?: string | undefined;
  /** What the model is told beside the text. */
  context?: string | undefined;
  /** An increment of a conversation: only the chunks from this ordinal on are new. */
  session?: { cursor: number } | undefined;
  /**
   * Finds the input when the record's turn has come, in place of the fields above: texts of a long
   * line of records need not stand in memory together.
   */
  load?: (() => Promise<EntryInput>) | undefined;
};
