// Holds the vectors of all passages in memory and tells which are nearest to a question.
import { parentPort, workerData } from "node:worker_threads";
import { createSqliteStore, openDatabase, type RetrievalUnit } from "#store";
import type { WorkerAnswer } from "#threads";
import { EMBEDDING_DIMENSIONS } from "../embeddings/model.ts";
import type { SemanticCandidate } from "../request.ts";
import { memoryOf } from "../retrieval-units.ts";

export type VectorsWorkerData = { userId: string; path: string; modelRevision: string };

type Passage = Pick<RetrievalUnit, "unitKey" | "textHash">;

export type VectorsRequest =
  | { add: Passage; vectors: readonly Float32Array[] }
  | {
      /** The question, in one or several vectors of length 1. */
      question: readonly Float32Array[];
      /** Passages that are less similar don't count. */
      minimum: number;
      /** The place of the first one to be told, and how many. */
      skip: number;
      limit: number;
    };

/** So many vectors stand in one piece of memory. */
const BLOCK = 4096;

// Entry n belongs to vector n. What has changed in the library since is not taken out: its text has
// another digest now, and whoever asks compares that.
const passages: Passage[] = [];
// Half the memory of what the library holds, and scores that differ in the fifth digit only.
const blocks: Float16Array[] = [];

readLibrary(workerData as VectorsWorkerData);

parentPort!.on("message", ({ id, ...request }: VectorsRequest & { id: number }) => {
  const answer = "add" in request ? addAll(request) : nearest(request);
  parentPort!.postMessage({ id, answer } satisfies WorkerAnswer<SemanticCandidate[]>, []);
});

/** The library is open only meanwhile, so that whoever closes or moves the file need not know of this. */
function readLibrary({ userId, path, modelRevision }: VectorsWorkerData): void {
  const db = openDatabase(path, { readOnly: true });
  try {
    const { retrieval } = createSqliteStore(userId, path, db);
    for (const { unitKey, textHash, vector } of retrieval.vectors(modelRevision)) {
      const last = passages.at(-1);
      add(last?.unitKey === unitKey ? last : { unitKey, textHash }, vector);
    }
  } finally {
    db.close();
  }
}

function addAll(request: { add: Passage; vectors: readonly Float32Array[] }): [] {
  for (const vector of request.vectors) add(request.add, vector);
  return [];
}

function add(passage: Passage, vector: Float32Array): void {
  const place = passages.push(passage) - 1;
  if (place % BLOCK === 0) blocks.push(new Float16Array(BLOCK * EMBEDDING_DIMENSIONS));
  blocks.at(-1)!.set(vector, (place % BLOCK) * EMBEDDING_DIMENSIONS);
}

type Question = Extract<VectorsRequest, { question: unknown }>;

function nearest({ question, minimum, skip, limit }: Question): SemanticCandidate[] {
  const scores = new Float32Array(passages.length);
  const near: number[] = [];
  for (let place = 0; place < scores.length; place++) {
    let score = -1;
    for (const part of question) score = Math.max(score, similarity(place, part));
    scores[place] = score;
    if (score >= minimum) near.push(place);
  }
  const key = (place: number) => passages[place]!.unitKey;
  near.sort((a, b) => scores[b]! - scores[a]! || (key(a) < key(b) ? -1 : 1));
  // A long passage has many vectors: the first one here is the best.
  const best = new Map<Passage, number>();
  for (const place of near) {
    const passage = passages[place]!;
    if (!best.has(passage)) best.set(passage, scores[place]!);
  }
  return Array.from(best)
    .slice(skip, skip + limit)
    .map(([passage, score]) => ({ ...memoryOf(passage.unitKey), ...passage, score }));
}

/** The cosine, since all vectors have length 1. */
function similarity(place: number, question: Float32Array): number {
  const block = blocks[Math.floor(place / BLOCK)]!;
  const first = (place % BLOCK) * EMBEDDING_DIMENSIONS;
  // Four sums don't wait for each other.
  let [a, b, c, d] = [0, 0, 0, 0];
  for (let axis = 0; axis < question.length; axis += 4) {
    const at = first + axis;
    a += block[at]! * question[axis]!;
    b += block[at + 1]! * question[axis + 1]!;
    c += block[at + 2]! * question[axis + 2]!;
    d += block[at + 3]! * question[axis + 3]!;
  }
  return a + b + c + d;
}
