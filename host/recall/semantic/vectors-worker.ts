// Holds the vectors of all passages in memory and tells which are nearest to a question.
import { parentPort, workerData } from "node:worker_threads";
import { createSqliteStore, openDatabase, type RetrievalUnit } from "#store";
import { EMBEDDING_DIMENSIONS } from "../embeddings/model.ts";
import type { SemanticCandidate } from "../request.ts";
import { memoryOf } from "../retrieval-units.ts";
import type { WorkerAnswer } from "../worker-channel.ts";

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
    let last: Passage & { part: number } = { unitKey: "", textHash: "", part: -1 };
    for (let page; (page = retrieval.page(modelRevision, last, 1024)).length > 0;) {
      for (const row of page) {
        const { unitKey, textHash, part } = row;
        const isNext = unitKey === last.unitKey;
        add(isNext ? passages.at(-1)! : { unitKey, textHash }, row.vector);
        last = { unitKey, textHash, part };
      }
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
  const scores = new Float32Array(passages.length).fill(-1);
  for (const part of question) scoreAll(part, scores);
  const near: number[] = [];
  for (const [place, score] of scores.entries()) if (score >= minimum) near.push(place);
  const key = (place: number) => passages[place]!.unitKey;
  near.sort((a, b) => scores[b]! - scores[a]! || (key(a) < key(b) ? -1 : 1));
  return near.slice(skip, skip + limit).map((place) => {
    const { unitKey, textHash } = passages[place]!;
    return { ...memoryOf(unitKey), unitKey, textHash, score: scores[place]! };
  });
}

/** Raises each score to the similarity of that vector, where it is higher. */
function scoreAll(question: Float32Array, scores: Float32Array): void {
  for (const [number, block] of blocks.entries()) {
    const first = number * BLOCK;
    const end = Math.min(first + BLOCK, scores.length);
    for (let place = first, at = 0; place < end; place++) {
      let product = 0;
      for (let axis = 0; axis < EMBEDDING_DIMENSIONS; axis++) {
        product += block[at++]! * question[axis]!;
      }
      if (product > scores[place]!) scores[place] = product;
    }
  }
}
