import type { Worker } from "node:worker_threads";
import type { SqliteStoreImpl } from "#store";
import { startWorker, WorkerChannel } from "#threads";
import { createLocalEmbedder, type LocalEmbedder } from "../embeddings/embedder.ts";
import { embeddingCacheDirectory } from "../embeddings/model-folder.ts";
import type { SemanticCandidate } from "../request.ts";
import type { IndexedPassage } from "./index-memory.ts";
import { RETRIEVAL_MODEL_REVISION } from "./passages.ts";
import type { VectorsRequest, VectorsWorkerData } from "./vectors-worker.ts";

export type PassageEncoder = Pick<LocalEmbedder, "embedPassages" | "isAtHand" | "warm" | "close">;

export type WorkerOptions = {
  /** Older folders with the model's files, which are copied before anything is downloaded. */
  legacyCacheDirs?: readonly string[];
  createEncoder?: (signal: AbortSignal) => PassageEncoder;
  /** After so long without work the model and the vectors leave the memory. */
  idleMs?: number;
};

type Vectors = readonly Float32Array[];

/**
 * The two workers behind the index of a library: a process reads texts, a thread compares what became of
 * them. Both start when they are needed and end when nobody needs them for a while.
 */
export class SemanticWorkers {
  readonly #store: SqliteStoreImpl;
  readonly #options: WorkerOptions;
  readonly #signal: AbortSignal;
  #encoder: PassageEncoder | undefined;
  #vectors: WorkerChannel<VectorsRequest, SemanticCandidate[]> | undefined;
  #readings = 0;
  #isWarm = false;
  #idle: NodeJS.Timeout | undefined;

  constructor(store: SqliteStoreImpl, options: WorkerOptions, signal: AbortSignal) {
    this.#store = store;
    this.#options = options;
    this.#signal = signal;
    signal.addEventListener("abort", () => this.#release(), { once: true });
  }

  /** How many requests the model has not answered yet. */
  get readings(): number {
    return this.#readings;
  }

  /** Resolves when both stand ready. */
  async warm(): Promise<void> {
    await Promise.all([this.#use((encoder) => encoder.warm()), this.nearest([], 1, 0, 0)]);
    this.#isWarm = true;
  }

  /** Whether both would stand ready after a few seconds: they don't yet, and nothing has to be downloaded. */
  get isWorthWaitingFor(): boolean {
    return !this.#isWarm && (this.#encoder ??= this.#createEncoder()).isAtHand();
  }

  /** A question comes before all passages. */
  async readQuestion(question: string): Promise<Vectors> {
    const reading = this.#use((encoder) => encoder.embedPassages([question], { urgent: true }));
    // The vectors are loaded meanwhile.
    const [[vectors = []]] = await Promise.all([reading, this.nearest([], 1, 0, 0)]);
    return vectors;
  }

  /** Null stands for a text that can't be read. It fails only when the model can't read at all. */
  async readPassages(texts: readonly string[]): Promise<(Vectors | null)[]> {
    const together = await this.#tryToRead(texts);
    if (together) return together;
    const alone: (Vectors | null)[] = [];
    for (const text of texts) alone.push((await this.#tryToRead([text]))?.[0] ?? null);
    return alone;
  }

  /** The passages from a place on that are at least so similar, best first. */
  nearest(
    question: Vectors,
    minimum: number,
    skip: number,
    limit: number,
  ): Promise<SemanticCandidate[]> {
    this.#vectors ??= new WorkerChannel(() => this.#startVectors(), "retrieval_worker_stopped");
    // The thread has the library open while it starts.
    const forgetReader = this.#store.readers.add(() => this.forgetVectors());
    return this.#vectors.ask({ question, minimum, skip, limit }).finally(forgetReader);
  }

  /** Passages that are in the library already: a thread that starts later finds them there. */
  add(indexed: readonly IndexedPassage[]): void {
    for (const { passage, vectors } of indexed) {
      const { unitKey, textHash } = passage;
      this.#vectors?.ask({ add: { unitKey, textHash }, vectors }).catch(() => {});
    }
  }

  async forgetVectors(): Promise<void> {
    const vectors = this.#vectors;
    this.#vectors = undefined;
    this.#isWarm = false;
    await vectors?.close();
  }

  async #tryToRead(texts: readonly string[]): Promise<Vectors[] | null> {
    try {
      return await this.#use((encoder) => encoder.embedPassages(texts));
    } catch {
      await this.#use((encoder) => encoder.warm());
      return null;
    }
  }

  /** An encoder that has failed as a whole is replaced, so that the next request starts afresh. */
  async #use<T>(ask: (encoder: PassageEncoder) => Promise<T>): Promise<T> {
    if (this.#signal.aborted) throw new Error("retrieval_closed");
    clearTimeout(this.#idle);
    const encoder = (this.#encoder ??= this.#createEncoder());
    this.#readings++;
    try {
      return await ask(encoder);
    } catch (error) {
      const isAboutText = (error as Error).message === "embedding_inference_failed";
      if (!isAboutText && this.#encoder === encoder) {
        this.#encoder = undefined;
        this.#isWarm = false;
        void encoder.close();
      }
      throw error;
    } finally {
      this.#readings--;
      if (this.#readings === 0 && !this.#signal.aborted) {
        this.#idle = setTimeout(() => this.#release(), this.#options.idleMs ?? 60_000).unref();
      }
    }
  }

  #createEncoder(): PassageEncoder {
    const { createEncoder, legacyCacheDirs } = this.#options;
    if (createEncoder) return createEncoder(this.#signal);
    const cacheDir = embeddingCacheDirectory(this.#store.path);
    return createLocalEmbedder({ cacheDir, legacyCacheDirs, signal: this.#signal });
  }

  #startVectors(): Worker {
    const { userId, path } = this.#store;
    const workerData: VectorsWorkerData = { userId, path, modelRevision: RETRIEVAL_MODEL_REVISION };
    return startWorker(new URL("./vectors-worker.ts", import.meta.url), workerData);
  }

  #release(): void {
    clearTimeout(this.#idle);
    void this.#encoder?.close();
    this.#encoder = undefined;
    void this.forgetVectors();
  }
}
