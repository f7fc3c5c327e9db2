import type { IngestTally } from "#records";

/** A batch of records being read. It lives in memory only: a restart finds the runs again. */
export type IngestJob = {
  readonly jobId: string;
  readonly userId: string;
  readonly runIds: readonly string[];
  stage: "received" | "extracting" | "transcribing" | "done" | "failed";
  connection: "online" | "waiting_network";
  /** The progress in one line, in the language of whoever reads it. */
  readonly statusText: string;
  /** What the batch brought; null until it is over. */
  result: IngestTally | null;
  /** The latest failure of an entry. */
  errorMessage: string | null;
};

/** `line` makes the text of `statusText`. */
export type JobState = IngestJob & { line: () => string };
