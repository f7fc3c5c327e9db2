import type { CleanEngine } from "#api";
import type { RunRecord } from "#store";

/** What a run was asked to do and what it found out. Whoever writes a key leaves the others as they are. */
export type RunParams = {
  /** The model that organises the record; the default model when it is absent or null. */
  engine?: CleanEngine | null;
  /** Why a waiting run waits. A waiting run without a reason waits for a model too. */
  waitReason?: "no_model";
  /** What the model is told beside the text. */
  context?: string;
  /** Of an increment: the ordinal of the first new chunk. */
  cursor?: number;
  /** The shortened view that is read in place of a long table. */
  extractView?: { kind: "table_head"; rows: number } | null;
  /** The most rows of a table that were read when the run was created. */
  tableRows?: number;
  /** A digest of how the text was cut into windows. */
  windowsKey?: string;
  /** The model that answered. */
  model?: string;
  /** How many restatements nobody has settled; null when none are left. */
  restatements?: { undecided: number; pending: number } | null;
};

/** One extraction of one content version of a record. */
export type Run = RunRecord & { params: RunParams };

/** Why a run failed, where somebody has an answer for it: another model, or a closer look. */
export type RunFailKind = "vision_unsupported" | "quality";
