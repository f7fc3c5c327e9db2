import type { GraphLinkModel, GraphLinkStatus } from "#api";
import { newId, type SqliteStoreImpl } from "#store";
import type { HierarchyDependencies } from "../clustering/pass.ts";
import type { RuleOptions } from "../hierarchy/rules.ts";

export type HierarchyProgress = NonNullable<GraphLinkStatus["progress"]> & { runId: string };

export type HierarchyOptions = RuleOptions & {
  /** The model that the user has agreed to. */
  expectedModel?: GraphLinkModel | undefined;
  signal?: AbortSignal | undefined;
  onProgress?: (progress: HierarchyProgress) => void;
};

/** The background job. Requests that come while it runs only make it go round once more. */
export type HierarchyJob = {
  dirty: boolean;
  /** Of the latest request. */
  deps: HierarchyDependencies;
  opts: HierarchyOptions;
  ended: Promise<void>;
};

/** What is being done for the topics of one library. */
export type HierarchyWork = {
  /** A cycle is under way, whether the user or the job began it. */
  isOperating: boolean;
  job: HierarchyJob | null;
  /** A request that waits for the end of all ingest jobs. It does not count as running. */
  waiting: { deps: HierarchyDependencies } | null;
  /** Of the current run, else of the last. */
  progress: HierarchyProgress | null;
  /** Aborted while the library is closed or held. */
  stop: AbortController;
  holds: number;
  /** Brings the next look of the maintenance forward. */
  lookSoon: () => void;
};

const works = new WeakMap<SqliteStoreImpl, HierarchyWork>();

export function workOf(store: SqliteStoreImpl): HierarchyWork {
  const known = works.get(store);
  if (known) return known;
  const stop = new AbortController();
  const idle = { isOperating: false, job: null, waiting: null, progress: null };
  const work = { ...idle, stop, holds: 0, lookSoon() {} };
  works.set(store, work);
  store.onClose(() => holdHierarchyWork(store));
  return work;
}

/**
 * Stops all work on a library's topics, drops a request that waits, and lets nothing begin until the returned
 * function is called. What was stopped writes nothing more.
 */
export function holdHierarchyWork(store: SqliteStoreImpl): () => void {
  const work = workOf(store);
  work.holds++;
  work.waiting = null;
  work.stop.abort(new Error("hierarchy_work_stopped"));
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    if (--work.holds === 0) work.stop = new AbortController();
  };
}

export function isSemanticHierarchyRunning(store: SqliteStoreImpl): boolean {
  const work = works.get(store);
  return work !== undefined && (work.isOperating || work.job !== null);
}

export function semanticHierarchyStatus(store: SqliteStoreImpl): GraphLinkStatus {
  const running = isSemanticHierarchyRunning(store);
  const latest = works.get(store)?.progress;
  if (!latest) return { running, runId: null, progress: null };
  const { runId, ...progress } = latest;
  const percent = Math.min(99, progress.percent);
  return { running, runId, progress: running ? { ...progress, percent } : null };
}

export function initialProgress(): HierarchyProgress {
  return { runId: newId("semantic"), phase: "catalog", done: 0, total: 1, percent: 0 };
}

/** Reports 100 percent, unless other work goes on. */
export function finishProgress(work: HierarchyWork, { onProgress }: HierarchyOptions): void {
  if (work.isOperating || work.job || !work.progress) return;
  work.progress = { ...work.progress, total: Math.max(1, work.progress.done), percent: 100 };
  onProgress?.(work.progress);
}

/** Ends with the caller's signal, and when the library is closed or held. */
export function signalOf(work: HierarchyWork, { signal }: HierarchyOptions): AbortSignal {
  return signal ? AbortSignal.any([signal, work.stop.signal]) : work.stop.signal;
}
