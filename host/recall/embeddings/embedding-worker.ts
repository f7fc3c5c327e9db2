// Reads texts with the sentence model, in a thread of its own. It never logs or returns any text.
import { parentPort, receiveMessageOnPort, workerData } from "node:worker_threads";
import type { WorkerAnswer } from "#threads";
import { loadSentenceModel } from "./inference.ts";
import { splitToTokenLimit } from "./split-text.ts";

export type EmbeddingWorkerData = { directory: string; wasmDirectory: string | undefined };

export type EmbeddingRequest = {
  texts: readonly string[];
  /** Long texts are cut into pieces with a vector each. */
  passages: boolean;
  /** Somebody is waiting for it: it comes before all that isn't urgent, also before what has begun. */
  urgent: boolean;
};

type Arrived = EmbeddingRequest & { id: number };

const LONGEST_TEXT = 8192;

if (!parentPort) throw new Error("embedding_worker_required");
const port = parentPort;
const { directory, wasmDirectory } = workerData as EmbeddingWorkerData;
// When this fails, so does the worker: the next request starts another.
const model = await loadSentenceModel(directory, wasmDirectory);

const urgent: Arrived[] = [];
const others: Arrived[] = [];
let isWorking = false;

port.on("message", (request: Arrived) => {
  (request.urgent ? urgent : others).push(request);
  if (!isWorking) void work();
});

async function work(): Promise<void> {
  isWorking = true;
  for (let next; (next = await afterUrgent(() => others.shift()));) await answer(next);
  isWorking = false;
}

/** Does something once everything urgent is done, of what has arrived up to now. */
async function afterUrgent<T>(next: () => T): Promise<T> {
  for (;;) {
    for (let arrived; (arrived = receiveMessageOnPort(port));) {
      const request = arrived.message as Arrived;
      (request.urgent ? urgent : others).push(request);
    }
    const request = urgent.shift();
    if (!request) return next();
    await answer(request);
  }
}

async function answer({ id, ...request }: Arrived): Promise<void> {
  let result: WorkerAnswer<Float32Array[][]>;
  try {
    result = { id, answer: await read(request) };
  } catch {
    result = { id, error: "embedding_inference_failed" };
  }
  port.postMessage(result, []);
}

/** The vectors of each text. */
async function read({ texts, passages, urgent }: EmbeddingRequest): Promise<Float32Array[][]> {
  const isUnreadable = texts.some((text) => !text.trim() || text.length > LONGEST_TEXT);
  if (isUnreadable) throw new Error("embedding_invalid_batch");
  const all: Float32Array[][] = [];
  for (const text of texts) {
    const vectors: Float32Array[] = [];
    for (const piece of passages ? piecesOf(text) : [text]) {
      vectors.push(await (urgent ? model.embed(piece) : afterUrgent(() => model.embed(piece))));
    }
    all.push(vectors);
  }
  return all;
}

function piecesOf(text: string): Set<string> {
  const pieces = splitToTokenLimit(text, model.countTokens).map((piece) => piece.trim());
  return new Set(pieces.filter(Boolean));
}
