import { statSync } from "node:fs";
import { Worker } from "node:worker_threads";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { runRecall, type RecallResult } from "./run-recall.ts";
import { WorkerChannel } from "#threads";

export type RecallQuestion = {
  library: { userId: string; path: string };
  environment: Omit<RecallEnvironment, "store">;
  request: RecallRequest;
  semantic: SemanticRecallResult | null;
};

/** From this size on, finding words takes so long that the user would feel it in the window. */
const LARGE = 100 * 2 ** 20;

const script = new URL("./recall-worker.ts", import.meta.url);
const thread = new WorkerChannel<RecallQuestion, RecallResult>(
  () => new Worker(script, { execArgv: [] }),
  "recall_worker_stopped",
);

/** Answers a question as `runRecall` does, but never holds the event loop for long. */
export async function recall(
  environment: RecallEnvironment,
  request: RecallRequest,
  semantic: SemanticRecallResult | null = null,
): Promise<RecallResult> {
  const size = statSync(environment.store.path, { throwIfNoEntry: false })?.size ?? 0;
  return size < LARGE
    ? runRecall(environment, request, semantic)
    : recallAside(environment, request, semantic);
}

/** Answers it in a thread of its own, which sees everything that has been committed. */
export function recallAside(
  { store, ...environment }: RecallEnvironment,
  request: RecallRequest,
  semantic: SemanticRecallResult | null = null,
): Promise<RecallResult> {
  const { userId, path } = store;
  const forgetReader = store.readers.add(() => thread.close());
  const question = { library: { userId, path }, environment, request, semantic };
  return thread.ask(question).finally(forgetReader);
}
