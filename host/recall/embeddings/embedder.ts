import type { Worker } from "node:worker_threads";
import { startWorker, WorkerChannel } from "#threads";
import type { EmbeddingRequest, EmbeddingWorkerData } from "./embedding-worker.ts";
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

/** The embedder fetches the model's files and starts its worker at the first request. */
export function createLocalEmbedder(options: EmbedderOptions): LocalEmbedder {
  const closing = new AbortController();
  let preparation: Promise<string> | undefined;
  let worker: WorkerChannel<EmbeddingRequest, Float32Array[][]> | undefined;

  async function ask(request: EmbeddingRequest): Promise<Float32Array[][]> {
    const { signal } = closing;
    if (signal.aborted) throw new Error("embedding_closed");
    preparation ??= prepareEmbeddingAssets(options.cacheDir, { ...options, signal });
    const directory = await preparation;
    if (signal.aborted) throw new Error("embedding_closed");
    worker ??= new WorkerChannel(() => startModel(directory, options), "embedding_worker_stopped");
    return worker.ask(request);
  }

  async function close(): Promise<void> {
    closing.abort(new Error("embedding_closed"));
    await worker?.close();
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

function startModel(directory: string, { workerPath, wasmDirectory }: EmbedderOptions): Worker {
  const { KESTRILON_EMBEDDING_WORKER_PATH, KESTRILON_EMBEDDING_WASM_DIR } = process.env;
  const workerData: EmbeddingWorkerData = {
    directory,
    wasmDirectory: wasmDirectory ?? KESTRILON_EMBEDDING_WASM_DIR,
  };
  const standard = new URL("./embedding-worker.ts", import.meta.url);
  const script = workerPath ?? KESTRILON_EMBEDDING_WORKER_PATH ?? standard;
  return startWorker(script, workerData);
}

function checkCount(texts: readonly string[], most: number): void {
  if (texts.length > most) throw new Error("embedding_batch_limit");
}
