// Reads texts with the sentence model, in a process of its own. It never logs or returns any text.
import { setImmediate } from "node:timers/promises";
import { joinHost, type WorkerAnswer } from "#threads";
import { loadSentenceModel, type ModelPlace } from "./inference.ts";
import { splitToTokenLimit } from "./split-text.ts";

export type EmbeddingRequest = {
  texts: readonly string[];
  /** Long texts are cut into pieces with a vector each. */
  passages: boolean;
  /** Somebody is waiting for it: it comes before all that isn't urgent, also before what has begun. */
  urgent: boolean;
};

type Arrived = EmbeddingRequest & { id: number };

const LONGEST_TEXT = 8192;

// When this fails, so does the process: the next request starts another.
const model = await loadSentenceModel(joinHost() as ModelPlace);

const urgent: Arrived[] = [];
const others: Arrived[] = [];
let isWorking = false;

process.on("message", (request: Arrived) => {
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
    await setImmediate();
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
  process.send!(result);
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
