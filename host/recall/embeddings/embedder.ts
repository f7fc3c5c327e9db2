import { startProcess, WorkerChannel } from "#threads";
import type { EmbeddingRequest } from "./embedding-process.ts";
import type { ModelPlace } from "./inference.ts";
import { hasModelFiles, prepareEmbeddingAssets, type PrepareOptions } from "./model-folder.ts";

export type EmbedderOptions = PrepareOptions &
  Omit<ModelPlace, "directory"> & { cacheDir: string; workerPath?: string };

/** Turns texts into vectors on this computer. All of them have length 1 and 384 numbers. */
export type LocalEmbedder = {
  /** One vector for each of at most 8 texts. */
  embed: (texts: readonly string[]) => Promise<Float32Array[]>;
  /** At most 4 texts, whole: each has one vector or, when it is long, several. */
  embedPassages: (
    texts: readonly string[],
    options?: { urgent?: boolean },
  ) => Promise<Float32Array[][]>;
  /** Whether the model can start without a download. */
  isAtHand: () => boolean;
  /** Resolves when the model stands ready to read. */
  warm: () => Promise<void>;
  close: () => Promise<void>;
};

/** The embedder fetches the model's files and starts its process at the first request. */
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
  else signal?.addEventListener("abort", () => void close(), { signal: closing.signal });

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
    isAtHand: () => hasModelFiles(options.cacheDir, options.files),
    async warm() {
      await ask({ texts: [], passages: true, urgent: true });
    },
    close,
  };
}

function startModel(directory: string, options: EmbedderOptions) {
  const { KESTRILON_EMBEDDING_WORKER_PATH, KESTRILON_EMBEDDING_WASM_DIR } = process.env;
  const { wasmDirectory = KESTRILON_EMBEDDING_WASM_DIR, withoutNative } = options;
  const standard = new URL("./embedding-process.ts", import.meta.url);
  const script = options.workerPath ?? KESTRILON_EMBEDDING_WORKER_PATH ?? standard;
  const place: ModelPlace = { directory, wasmDirectory, withoutNative };
  // The native runtime would otherwise report its use to its maker.
  return startProcess(script, place, { env: { ORT_DISABLE_TELEMETRY: "1" } });
}

function checkCount(texts: readonly string[], most: number): void {
  if (texts.length > most) throw new Error("embedding_batch_limit");
}
