import { createHash } from "node:crypto";
import { EMBEDDING_DIMENSIONS } from "#recall";
import { LIFE, TOPICS } from "../samples/life/index.ts";
import { putSmallModel, wordModel } from "../small-model.ts";

/** How many other words the keyword of a topic outweighs. */
const KEYWORD_WEIGHT = 12;

/**
 * Puts a sentence model for the life into a cache folder. Texts are alike to it as far as they share
 * words, and much alike when both hold the keyword of a topic.
 */
export function putLifeModel(cacheDir: string): void {
  const written = JSON.stringify(LIFE.map(({ reading }) => reading)).toLowerCase();
  const words = new Set(["<unk>", ...written.match(/\p{Script=Han}|[a-z]{4,}/gu)!]);
  const vectors = new Map([...words].map((word) => [word, directionOf(word, weightOf(word))]));
  // Every Chinese character counts as a word.
  const normalizer = {
    type: "BertNormalizer",
    handle_chinese_chars: true,
    lowercase: true,
    strip_accents: false,
  };
  putSmallModel(cacheDir, wordModel(vectors, normalizer));
}

function weightOf(word: string): number {
  if (word === "<unk>") return 0.01;
  return TOPICS.some(({ keyword }) => keyword === word) ? KEYWORD_WEIGHT : 1;
}

/** Always the same for a word, and nearly at right angles to that of any other. */
function directionOf(word: string, weight: number): Float32Array {
  const bytes = createHash("shake128", { outputLength: EMBEDDING_DIMENSIONS })
    .update(word)
    .digest();
  return Float32Array.from(bytes, (byte) => (byte < 128 ? weight : -weight));
}
