import { setImmediate, setTimeout as wait } from "node:timers/promises";
import type { AgentEngine } from "#engine";
import type { SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { EmbeddingFailure, type HierarchyDependencies } from "../clustering/pass.ts";
import { INPUT_CHANGED } from "../clustering/tier-work.ts";
import { evolveHierarchy } from "../hierarchy/evaluate.ts";
import { DEFAULT_HIERARCHY_RULES } from "../hierarchy/rules.ts";
import { alreadyRunning, Operation } from "./operation.ts";
import { finishProgress, initialProgress, signalOf, workOf } from "./work.ts";
import type { HierarchyJob, HierarchyOptions } from "./work.ts";

/** The pause between two looks at whether other work has ended, in milliseconds. */
const PAUSE_MS = 500;
/** How many pauses the job waits for a run of the user's: one minute. */
const MOST_PAUSES = 120;

/** Starts the background job that brings the topics up to date, or joins the one that runs. */
export function reconcileHierarchyAfterIngest(
  store: SqliteStoreImpl,
  deps: HierarchyDependencies,
  opts: HierarchyOptions = {},
): Promise<void> {
  const work = workOf(store);
  if (work.holds > 0) return Promise.reject(alreadyRunning());
  if (work.job) return Object.assign(work.job, { dirty: true, deps, opts }).ended;
  if (!work.isOperating) work.progress = initialProgress();
  // Begins in the next turn of the event loop, so that all requests of this turn share one cycle.
  const job: HierarchyJob = {
    dirty: true,
    deps,
    opts,
    ended: setImmediate().then(() => run(store, job)),
  };
  work.job = job;
  return job.ended;
}

async function run(store: SqliteStoreImpl, job: HierarchyJob): Promise<void> {
  const work = workOf(store);
  try {
    while (job.dirty) {
      job.dirty = false;
      for (let pauses = 0; work.isOperating; pauses++) {
        if (pauses === MOST_PAUSES) throw alreadyRunning();
        await wait(PAUSE_MS, null, { signal: signalOf(work, job.opts), ref: false });
      }
      try {
        await runCycle(store, job);
      } catch (error) {
        if (!job.dirty || messageOf(error) !== INPUT_CHANGED) throw error;
      }
    }
  } finally {
    work.job = null;
    finishProgress(work, job.opts);
  }
}

async function runCycle(store: SqliteStoreImpl, { deps, opts }: HierarchyJob): Promise<void> {
  using operation = new Operation(store, deps, opts);
  if (await operation.organize()) return;
  const { cycle } = operation;
  const evaluations = await cycle.ask("evaluations");
  if (evaluations.length > 0)
    cycle.write(() => evolveHierarchy(store, evaluations, cycle.rules.now));
}

/**
 * What a finished run asks for: the background job, once `isIngesting` says no. Every further record would
 * make a pass throw its work away. Until then the request refuses nobody, and later ones fold into it.
 */
export async function reconcileWhenIdle(
  store: SqliteStoreImpl,
  engine: AgentEngine,
  isIngesting: () => boolean,
): Promise<void> {
  const work = workOf(store);
  if (work.holds > 0) return;
  if (work.waiting) {
    work.waiting.deps = { engine };
    return;
  }
  const { signal } = work.stop;
  const request = (work.waiting = { deps: { engine } });
  do await wait(PAUSE_MS, null, { ref: false });
  while (!signal.aborted && isIngesting());
  if (signal.aborted) return;
  work.waiting = null;
  if (isTooSmall(store)) return;
  await reconcileHierarchyAfterIngest(store, request.deps).catch((error: unknown) => {
    // The search by meaning tells that its model is missing, and fetches it.
    if (error instanceof EmbeddingFailure) work.lookSoon();
    // Neither the end of the library nor a write that came first is a fault.
    else if (!signal.aborted && messageOf(error) !== INPUT_CHANGED) throw error;
  });
}

/** A library without topics and with too few memories for one is not worth starting a thread. */
function isTooSmall({ graph, memory }: SqliteStoreImpl): boolean {
  const { minMembers } = DEFAULT_HIERARCHY_RULES;
  const lacking = minMembers - graph.countNodes(["knowledge", "cognition"], minMembers);
  return (
    lacking > 0 &&
    graph.countNodes(["nav"], 1) === 0 &&
    memory.ownEventIds(lacking).length < lacking
  );
}
