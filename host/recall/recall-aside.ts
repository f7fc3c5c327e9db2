import { statSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { plainPhrase, type SqliteStoreImpl } from "#store";
import { ReadingThread } from "#threads";
import type { questions } from "./recall-worker.ts";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { runRecall, type RecallResult } from "./run-recall.ts";

/** From this size on, finding words takes so long that the user would feel it in the window. */
const LARGE = 100 * 2 ** 20;
/** The same for a question without terms, for which the texts themselves are looked through. */
const LARGE_WITHOUT_INDEX = 10 * 2 ** 20;

const SCRIPT = new URL("./recall-worker.ts", import.meta.url);
const thread = new ReadingThread<typeof questions>(SCRIPT);
/** Outside tools have their own, so that the user's questions never wait for theirs. */
const outsideThread = new ReadingThread<typeof questions>(SCRIPT, { idleMs: 120_000 });

/**
 * An outside tool gets its answer at the end of such a step: how long it took would tell which words withheld
 * memories hold.
 */
const STEP_MS = 100;

/** Answers a question as `runRecall` does, but never holds the event loop for long. */
export async function recall(
  environment: RecallEnvironment,
  request: RecallRequest,
  semantic: SemanticRecallResult | null = null,
): Promise<RecallResult> {
  if (environment.external) {
    const start = performance.now();
    const answer = await recallAside(environment, request, semantic);
    await setTimeout(STEP_MS - ((performance.now() - start) % STEP_MS));
    return answer;
  }
  return sizeOf(environment.store) < (plainPhrase(request.query) ? LARGE_WITHOUT_INDEX : LARGE)
    ? runRecall(environment, request, semantic)
    : recallAside(environment, request, semantic);
}

/** Answers a question in another thread, which sees everything that has been committed. */
export function recallAside(
  { store, ...environment }: RecallEnvironment,
  request: RecallRequest,
  semantic: SemanticRecallResult | null = null,
): Promise<RecallResult> {
  return threadFor(environment).ask(store, "recall", environment, request, semantic);
}

/** How many memories this reader may see in each domain, the largest first. Counting goes through all nodes. */
export async function countDomains({
  store,
  external = false,
  allowSoftOnly,
}: RecallEnvironment): Promise<{ domain: string; count: number }[]> {
  const reader = { allowSoftOnly, withoutSensitive: external };
  return sizeOf(store) < LARGE
    ? store.graph.countDomains(reader)
    : threadFor({ external }).ask(store, "domains", reader);
}

const threadFor = ({ external }: Pick<RecallEnvironment, "external">) =>
  external ? outsideThread : thread;

const sizeOf = ({ path }: SqliteStoreImpl) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
