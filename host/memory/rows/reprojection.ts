import type { ContributionRecord, EvidenceRecord } from "#store";
import type { Scope } from "#vocabulary";
import type { Projection } from "../projection/projection.ts";

/** The scope of a memory for which none is given. */
export const DEFAULT_SCOPE: Readonly<Scope> = { level: "task" };

/** Everything that speaks for one memory, and the stamps of the row that is about to be written. */
export type Reprojection = {
  memoryId: string;
  contributions: ContributionRecord[];
  evidence: EvidenceRecord[];
  revision: number;
  versionId: string;
  now: string;
};

/** The row as it now stands in the library, and what it was made from. */
export type WrittenRow = { row: Record<string, unknown>; projection: Projection };
