import { setImmediate } from "node:timers/promises";
import { onMemoryChanged, onMemoryCleared } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { untilAborted } from "#threads";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "../request.ts";
import { findSimilar } from "./find-similar.ts";
import { indexMemory } from "./index-memory.ts";
import { RETRIEVAL_MODEL_REVISION } from "./passages.ts";
import { SemanticWorkers, type WorkerOptions } from "./semantic-workers.ts";
import { WorkList } from "./work-list.ts";

export type RetrievalOptions = WorkerOptions & {
  loadTimeoutMs?: number;
  queryTimeoutMs?: number;
  minSimilarity?: number;
};

/** Below it two texts have nothing to do with each other. */
const MIN_RECALL_SIMILARITY = 0.45;
const LONGEST_QUESTION = 2048;
const MOST_READINGS = 4;
const REBUILD_DELAY_MS = 50;
const RETRY_MS = 30_000;
/** The pauses between attempts grow up to this one, since each attempt may load more than 100 MB again. */
const LONGEST_RETRY_MS = 3_600_000;

/** The index of an open library: it follows the memory by itself and ends with the library. */
export class SemanticRetrieval {
  readonly #store: SqliteStoreImpl;
  readonly #options: RetrievalOptions;
  readonly #workers: SemanticWorkers;
  readonly #work: WorkList;
  readonly #closing = new AbortController();
  readonly #listening: (() => void)[];
  #delay: NodeJS.Timeout | undefined;
  #job: Promise<void> | undefined;
  /** Something may have changed since the last look. */
  #isDirty = true;
  #hasFailed = false;
  #lastAttempt = 0;
  /** From the last attempt to the next one. */
  #pause = 0;

  constructor(store: SqliteStoreImpl, options: RetrievalOptions = {}) {
    this.#store = store;
    this.#options = options;
    this.#workers = new SemanticWorkers(store, options, this.#closing.signal);
    this.#work = new WorkList(store);
    this.#listening = [
      onMemoryChanged(({ libraryId, changed }) => {
        const { nodeIds, eventIds, chunkIds, sourceIds } = changed;
        const isConcerned = [nodeIds, eventIds, chunkIds, sourceIds].some((ids) => ids.length > 0);
        if (libraryId !== store.libraryId || !isConcerned) return;
        this.#work.addChange(changed);
        this.schedule();
      }),
      onMemoryCleared((libraryId) => {
        if (libraryId === store.libraryId) void this.#workers.forgetVectors();
      }),
      store.onClose(() => this.dispose()),
    ];
    this.schedule();
  }

  get status(): SemanticRecallResult["status"] {
    if (this.#hasFailed) return "unavailable";
    return this.#job || this.#isDirty ? "indexing" : "ready";
  }

  /** Brings the index up to date soon; after a failure, for want of a network say, not before its pause is over. */
  schedule(): void {
    if (this.#isClosed) return;
    this.#isDirty = true;
    if (this.#job || this.#delay) return;
    const untilRetry = this.#hasFailed ? this.#pause - this.#sinceAttempt : 0;
    const delay = Math.max(REBUILD_DELAY_MS, untilRetry);
    this.#delay = setTimeout(() => void this.rebuild(), delay).unref();
  }

  /** Brings the index up to date now. It never fails: the status tells what came of it. */
  async rebuild(): Promise<void> {
    clearTimeout(this.#delay);
    this.#delay = undefined;
    if (!this.#isClosed) await (this.#job ??= this.#catchUp());
  }

  /** Loads the model and the vectors, so that the first question of a conversation needn't wait for them. */
  async warm(): Promise<void> {
    try {
      if (!this.#isClosed && this.#hasVectors()) await this.#workers.warm();
    } catch {
      // The question will tell what is missing.
    }
  }

  /** Never takes longer than its time limit, which begins once model and vectors are loaded. */
  async search(
    environment: RecallEnvironment,
    request: RecallRequest,
    signal?: AbortSignal,
  ): Promise<SemanticRecallResult> {
    const { query } = request;
    if (this.#isClosed || signal?.aborted || !query.trim() || query.length > LONGEST_QUESTION) {
      return notSearched("unavailable");
    }
    if (this.#hasFailed && this.#sinceAttempt >= RETRY_MS) void this.rebuild();
    if (this.#workers.readings >= MOST_READINGS) return this.#tooBusy();
    if (!this.#hasVectors()) {
      return { ...notSearched(this.status), searched: this.status === "ready" };
    }
    const within = (ms: number) =>
      AbortSignal.any([AbortSignal.timeout(ms), this.#closing.signal, ...(signal ? [signal] : [])]);
    try {
      if (this.#workers.isWorthWaitingFor)
        await untilAborted(this.warm(), within(this.#options.loadTimeoutMs ?? 5000));
      const end = within(this.#options.queryTimeoutMs ?? 1200);
      return await untilAborted(this.#compare(environment, request, end), end);
    } catch {
      return this.#tooBusy();
    }
  }

  /** Ends all work at once. */
  dispose(): void {
    if (this.#isClosed) return;
    this.#closing.abort();
    clearTimeout(this.#delay);
    for (const stop of this.#listening) stop();
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted;
  }

  /**
   * After the clock was set back, the difference counts as time that has passed: it must not
   * delay the next attempt.
   */
  get #sinceAttempt(): number {
    return Math.abs(Date.now() - this.#lastAttempt);
  }

  #hasVectors(): boolean {
    return this.#store.retrieval.isFilled(RETRIEVAL_MODEL_REVISION);
  }

  #tooBusy(): SemanticRecallResult {
    if (this.#isClosed) return notSearched("unavailable");
    return notSearched(this.status === "ready" ? "indexing" : this.status);
  }

  async #compare(
    environment: RecallEnvironment,
    request: RecallRequest,
    signal: AbortSignal,
  ): Promise<SemanticRecallResult> {
    const minimum = this.#options.minSimilarity ?? MIN_RECALL_SIMILARITY;
    try {
      const question = await this.#workers.readQuestion(request.query);
      const candidates = await findSimilar(
        environment,
        request,
        (skip, limit) => this.#workers.nearest(question, minimum, skip, limit),
        signal,
      );
      const status = this.status === "unavailable" ? "indexing" : this.status;
      return { searched: true, status, candidates };
    } catch {
      return notSearched("unavailable");
    }
  }

  async #catchUp(): Promise<void> {
    this.#hasFailed = false;
    this.#lastAttempt = Date.now();
    try {
      do {
        this.#isDirty = false;
        await this.#indexAll();
      } while (this.#isDirty && !this.#isClosed);
      this.#pause = 0;
    } catch (error) {
      if (this.#isClosed) return;
      this.#hasFailed = true;
      this.#work.startOver();
      this.#pause = Math.min(Math.max(RETRY_MS, this.#pause * 2), LONGEST_RETRY_MS);
      console.warn("[retrieval] indexing unavailable:", messageOf(error));
    } finally {
      this.#job = undefined;
      // Goes on by itself when the network is back, though nobody asks and nothing changes.
      if (this.#hasFailed) this.schedule();
    }
  }

  async #indexAll(): Promise<void> {
    for (let target; !this.#isClosed && (target = await this.#work.next());) {
      const read = (texts: readonly string[]) => this.#workers.readPassages(texts);
      const indexed = await indexMemory(this.#store, target, read);
      if (indexed) this.#workers.add(indexed);
      else this.#work.add(target);
      await setImmediate();
    }
  }
}

function notSearched(status: SemanticRecallResult["status"]): SemanticRecallResult {
  return { searched: false, status, candidates: [] };
}
