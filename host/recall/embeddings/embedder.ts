import { Worker } from "node:worker_threads";
import type { EmbeddingAnswer, EmbeddingRequest, EmbeddingWorkerData } from "./embedding-worker.ts";
import { prepareEmbeddingAssets, type PrepareOptions } from "./model-folder.ts";

export type EmbedderOptions = PrepareOptions & {
  cacheDir: string;
  workerPath?: string;
  /** The files of the inference runtime, where it can't find them itself. */
  wasmDirectory?: string;
};

/** Turns texts into vectors on this computer. All of them have length 1 and 384 numbers. */
export type LocalEmbedder = {
  /** One vector for each of at most 8 texts. */
  embed: (texts: readonly string[]) => Promise<Float32Array[]>;
  /** At most 4 texts, whole: each has one vector or, when it is long, several. */
  embedPassages: (
    texts: readonly string[],
    options?: { urgent?: boolean },
  ) => Promise<Float32Array[][]>;
  /** Resolves when the model stands ready to read. */
  warm: () => Promise<void>;
  close: () => Promise<void>;
};

type Pending = PromiseWithResolvers<Float32Array[][]>;

/** The embedder fetches the model's files and starts its worker at the first request. */
export function createLocalEmbedder(options: EmbedderOptions): LocalEmbedder {
  const closing = new AbortController();
  const pending = new Map<number, Pending>();
  let preparation: Promise<string> | undefined;
  let worker: Worker | undefined;
  let lastId = 0;

  function start(directory: string): Worker {
    const wasmDirectory = options.wasmDirectory ?? process.env["KESTRILON_EMBEDDING_WASM_DIR"];
    const path = options.workerPath ?? process.env["KESTRILON_EMBEDDING_WORKER_PATH"];
    const workerData: EmbeddingWorkerData = { directory, wasmDirectory };
    const script = path ?? new URL("./embedding-worker.ts", import.meta.url);
    const started = new Worker(script, { workerData, execArgv: [] });
    started.on("message", settle);
    started.on("error", () => stopped(started));
    started.on("exit", () => stopped(started));
    return started;
  }

  function settle(answer: EmbeddingAnswer): void {
    const request = pending.get(answer.id);
    pending.delete(answer.id);
    if ("vectors" in answer) request?.resolve(answer.vectors);
    else request?.reject(new Error(answer.error));
    if (pending.size === 0) worker?.unref();
  }

  function stopped(which: Worker | undefined): void {
    if (which !== worker) return;
    worker = undefined;
    for (const { reject } of pending.values()) reject(new Error("embedding_worker_stopped"));
    pending.clear();
  }

  async function ask(request: Omit<EmbeddingRequest, "id">): Promise<Float32Array[][]> {
    const { signal } = closing;
    if (signal.aborted) throw new Error("embedding_closed");
    preparation ??= prepareEmbeddingAssets(options.cacheDir, { ...options, signal });
    const directory = await preparation;
    if (signal.aborted) throw new Error("embedding_closed");
    worker ??= start(directory);
    worker.ref();
    const id = ++lastId;
    const answer: Pending = Promise.withResolvers();
    pending.set(id, answer);
    worker.postMessage({ ...request, id }, []);
    return answer.promise;
  }

  async function close(): Promise<void> {
    closing.abort(new Error("embedding_closed"));
    const ending = worker;
    stopped(worker);
    await ending?.terminate();
  }

  const { signal } = options;
  if (signal?.aborted) void close();
  else signal?.addEventListener("abort", () => void close(), { once: true });

  return {
    async embed(texts) {
      checkCount(texts, 8);
      if (texts.length === 0) return [];
      const vectors = await ask({ texts, passages: false, urgent: false });
      return vectors.flat();
    },
    async embedPassages(texts, { urgent = false } = {}) {
      checkCount(texts, 4);
      return texts.length === 0 ? [] : ask({ texts, passages: true, urgent });
    },
    async warm() {
      await ask({ texts: [], passages: true, urgent: true });
    },
    close,
  };
}

function checkCount(texts: readonly string[], most: number): void {
  if (texts.length > most) throw new Error("embedding_batch_limit");
}
