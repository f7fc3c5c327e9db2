import type { MergeReason, MergeStatus } from "#vocabulary";

/** Two nodes that may be one thing; only the user decides. `aId` is the smaller id. */
export type MergeCandidate = {
  candidateId: string;
  aId: string;
  bId: string;
  kind: string;
  reason: MergeReason;
  status: MergeStatus;
  createdAt: string;
  decidedAt: string | null;
};
