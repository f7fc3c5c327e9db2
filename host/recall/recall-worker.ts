import type { Questions } from "#threads";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { runRecall } from "./run-recall.ts";

/** Answered beside the host, for libraries in which words are not found at once. */
export const questions = {
  recall: (
    store,
    environment: Omit<RecallEnvironment, "store">,
    request: RecallRequest,
    semantic: SemanticRecallResult | null,
  ) => runRecall({ ...environment, store }, request, semantic),
} satisfies Questions;
