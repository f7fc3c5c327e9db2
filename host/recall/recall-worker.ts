import type { Questions } from "#threads";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { runRecall } from "./run-recall.ts";

/** Answered in a thread, for libraries in which finding words and counting take long. */
export const questions = {
  recall: (
    store,
    environment: Omit<RecallEnvironment, "store">,
    request: RecallRequest,
    semantic: SemanticRecallResult | null,
  ) => runRecall({ ...environment, store }, request, semantic),
  domains: ({ graph }, reader: Parameters<typeof graph.countDomains>[0]) =>
    graph.countDomains(reader),
} satisfies Questions;
