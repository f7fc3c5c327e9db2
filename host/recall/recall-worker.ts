import type { Questions } from "#threads";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { runRecall } from "./run-recall.ts";

/** Answered in a thread, for libraries in which finding words takes long. */
export const questions = {
  recall: (
    store,
    environment: Omit<RecallEnvironment, "store">,
    request: RecallRequest,
    semantic: SemanticRecallResult | null,
  ) => runRecall({ ...environment, store }, request, semantic),
} satisfies Questions;
