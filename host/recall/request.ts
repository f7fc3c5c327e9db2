import type { ReadEnvironment } from "#access";
import type { MemoryToolInput } from "#memory-tools";
import type { RetrievalKind } from "#store";

/** Who asks, and of which library. */
export type RecallEnvironment = ReadEnvironment;

/** A question, with the defaults of the recall tool filled in. */
export type RecallRequest = MemoryToolInput<"recall">;

/** One memory or passage of the library. */
export type RecallTarget = { kind: RetrievalKind; memoryId: string };

/** What is near to the question in meaning, best first. */
export type SemanticRecallResult = {
  /** The vectors were really compared. */
  searched: boolean;
  status: "ready" | "indexing" | "unavailable";
  candidates: SemanticCandidate[];
};

export type SemanticCandidate = RecallTarget & {
  /** The passage that is near, and the digest of its text when the vector was made. */
  unitKey: string;
  textHash: string;
  score: number;
};
