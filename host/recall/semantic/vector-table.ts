import type { RetrievalUnit } from "#store";
import { EMBEDDING_DIMENSIONS } from "../embeddings/model.ts";
import type { SemanticCandidate } from "../request.ts";
import { memoryOf } from "../retrieval-units.ts";

export type PassageKey = Pick<RetrievalUnit, "unitKey" | "textHash">;

export type VectorQuery = {
  /** The question, in one or several vectors of length 1. */
  question: readonly Float32Array[];
  /** Passages that are less similar don't count. */
  minimum: number;
  /** The place of the first passage to be told, and how many. */
  skip: number;
  limit: number;
};

/** How many vectors one array holds. */
const BLOCK = 4096;
/**
 * The vectors are quantised to 16-bit integers, in which this stands for 1. They are read much
 * faster than 16-bit floats.
 */
const ONE = 32_767;

/**
 * The vectors of passages, all of length 1. A passage that has changed in the library is not taken out: its
 * text has another digest now, and whoever asks compares that.
 */
export class VectorTable {
  /** Entry n belongs to vector n. */
  readonly #passages: PassageKey[] = [];
  /** Half as large as the library's 32-bit floats; the scores differ only in the fifth digit. */
  readonly #blocks: Int16Array[] = [];

  /** The vectors of a long passage are added one after the other. */
  add(passage: PassageKey, vector: Float32Array): void {
    const last = this.#passages.at(-1);
    const isSame = last?.unitKey === passage.unitKey && last.textHash === passage.textHash;
    const place = this.#passages.push(isSame ? last : passage) - 1;
    if (place % BLOCK === 0) this.#blocks.push(new Int16Array(BLOCK * EMBEDDING_DIMENSIONS));
    const block = this.#blocks.at(-1)!;
    const first = (place % BLOCK) * EMBEDDING_DIMENSIONS;
    for (let axis = 0; axis < vector.length; axis++)
      block[first + axis] = Math.round(vector[axis]! * ONE);
  }

  /** The passages that are nearest to a question, best first. */
  nearest({ question, minimum, skip, limit }: VectorQuery): SemanticCandidate[] {
    const passages = this.#passages;
    const scores = new Float32Array(passages.length);
    const near: number[] = [];
    for (let place = 0; place < scores.length; place++) {
      const block = this.#blocks[Math.floor(place / BLOCK)]!;
      const first = (place % BLOCK) * EMBEDDING_DIMENSIONS;
      let score = -1;
      for (const part of question) score = Math.max(score, similarity(block, first, part));
      scores[place] = score;
      if (score >= minimum) near.push(place);
    }
    const key = (place: number) => passages[place]!.unitKey;
    near.sort((a, b) => scores[b]! - scores[a]! || (key(a) < key(b) ? -1 : 1));
    // A long passage has many vectors: the first one here is the best.
    const best = new Map<PassageKey, number>();
    for (const place of near) best.getOrInsert(passages[place]!, scores[place]!);
    return Array.from(best)
      .slice(skip, skip + limit)
      .map(([passage, score]) => ({ ...memoryOf(passage.unitKey), ...passage, score }));
  }
}

/** The cosine of a question and the vector that begins at `first`. */
function similarity(block: Int16Array, first: number, question: Float32Array): number {
  // Four accumulators run in parallel, as none waits for another one's result.
  let a = 0;
  let b = 0;
  let c = 0;
  let d = 0;
  for (let axis = 0; axis < question.length; axis += 4) {
    const at = first + axis;
    a += block[at]! * question[axis]!;
    b += block[at + 1]! * question[axis + 1]!;
    c += block[at + 2]! * question[axis + 2]!;
    d += block[at + 3]! * question[axis + 3]!;
  }
  return (a + b + c + d) / ONE;
}
