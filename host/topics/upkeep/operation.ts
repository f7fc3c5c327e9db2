/*
 * Runs one organizing cycle over a library's topics and keeps its outcome. A user's request is
 * first checked for refusal, then creates an operation, which runs the pass and is asked for merge
 * suggestions. The pass fills a single result object in place, so a failure can still report what
 * was reached. The busy flag and the progress lie in the record that the store shares with other
 * work, which is why an operation has to be disposed of.
 */
import type { GraphLinkResult } from "#api";
import { messages } from "#language";
import type { SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { Cycle } from "../clustering/cycle.ts";
import { EmbeddingFailure, organizeEmbeddingHierarchy } from "../clustering/pass.ts";
import type { HierarchyDependencies } from "../clustering/pass.ts";
import { INPUT_CHANGED } from "../clustering/tier-work.ts";
import { GraphLinkError } from "../graph-link-error.ts";
import { rules } from "../hierarchy/rules.ts";
import { hierarchyErrors } from "./messages.ts";
import { finishProgress, initialProgress, signalOf, workOf } from "./work.ts";
import type { HierarchyOptions } from "./work.ts";

export function alreadyRunning(): GraphLinkError {
  return new GraphLinkError("graph_link_running", messages(hierarchyErrors).running);
}

/**
 * Brings the topics up to date now, because the user asks for it. A run that stops midway resolves to what it
 * has committed and a sentence in `error`; only a refusal and the caller's own abort are thrown.
 */
export async function runSemanticHierarchy(
  store: SqliteStoreImpl,
  deps: HierarchyDependencies,
  options: HierarchyOptions = {},
): Promise<GraphLinkResult> {
  const { expectedModel: expected } = options;
  const { provider, model } = deps.engine.config;
  // Without an expected model there is nothing to compare; with one, both provider and model must
  // match.
  if (expected && (expected.provider !== provider || expected.model !== model)) {
    throw new GraphLinkError(
      "graph_link_preview_changed",
      messages(hierarchyErrors).previewChanged,
    );
  }
  const work = workOf(store);
  // Nothing is awaited between this check and the constructor that sets the busy flag, so two
  // requests can't both get past it. A held library refuses with the same error.
  if (work.isOperating || work.job || work.holds > 0) throw alreadyRunning();

  // Downloads are allowed unless the caller's own `deps` say otherwise, since they are spread
  // last.
  using operation = new Operation(store, { allowDownload: true, ...deps }, options);
  const { result, cycle } = operation;
  try {
    await operation.organize();
    const { suggestions, truncated } = await cycle.ask("merges");
    return { ...result, mergeSuggestions: suggestions, mergeSuggestionsTruncated: truncated };
  } catch (error) {
    // Only the caller's signal is asked here. A stop because the library was closed or held goes
    // on to become a sentence in `error`.
    options.signal?.throwIfAborted();
    return { ...result, error: explain(error) };
  }
}

function explain(error: unknown): string {
  const text = messages(hierarchyErrors);
  const reason = messageOf(error);
  if (reason === INPUT_CHANGED) return text.libraryChanged;
  return error instanceof EmbeddingFailure ? text.noEmbeddings(reason) : text.stopped(reason);
}

/** One cycle with its progress. The library counts as busy from its creation until it is disposed. */
export class Operation implements Disposable {
  readonly cycle: Cycle;
  readonly result: GraphLinkResult;
  readonly #deps: HierarchyDependencies;
  readonly #options: HierarchyOptions;

  constructor(store: SqliteStoreImpl, deps: HierarchyDependencies, options: HierarchyOptions) {
    const work = workOf(store);
    // Comes before the busy flag is set: options that are refused here must not leave the library
    // busy, as a failed constructor leaves nothing to dispose of.
    const checked = rules(options, "invalid_semantic_hierarchy_rules");
    const { runId } = (work.progress = initialProgress());
    work.isOperating = true;
    this.#deps = deps;
    this.#options = options;
    this.cycle = new Cycle(store, runId, checked, signalOf(work, options));
    this.result = {
      runId,
      analyzed: 0,
      clusters: { created: 0, reused: 0, skipped: 0 },
      assigned: 0,
      unassigned: 0,
      linked: 0,
      retired: 0,
      edgeIds: [],
      error: null,
    };
  }

  /** Runs the pass if the library is stale, and resolves to whether it was. */
  async organize(): Promise<boolean> {
    const { cycle, result } = this;
    const work = workOf(cycle.store);
    const { analyzed, stale } = await cycle.begin();
    result.analyzed = result.unassigned = analyzed;
    if (!stale) return false;
    await organizeEmbeddingHierarchy(cycle, this.#deps, result, (phase, done, total) => {
      // The pass itself reaches 90 at most when `done` equals `total`: 30 of 120 gives 22. A total
      // of 0 is divided as 1.
      const reached = Math.min(99, Math.floor((done / Math.max(1, total)) * 90));
      // A phase that counts from 0 again keeps the percentage already shown, so it never falls.
      const percent = Math.max(work.progress!.percent, reached);
      work.progress = { runId: cycle.runId, phase, done, total, percent };
      this.#options.onProgress?.(work.progress);
    });
    return true;
  }

  [Symbol.dispose](): void {
    const work = workOf(this.cycle.store);
    this.cycle.end();
    // Must precede the last step, which reports nothing while the flag is set.
    work.isOperating = false;
    finishProgress(work, this.#options);
  }
}
