import { EMBEDDING_DIMENSIONS } from "#recall";
import { SeededRandom } from "./random.ts";

/** Makes vectors as they are in real libraries: most texts are far from each other, some are near. */
export function meanings(): () => Float32Array {
  const random = new SeededRandom(1);
  const direction = () => new Float32Array(EMBEDDING_DIMENSIONS).map(() => random.next() - 0.5);
  const topics = Array.from({ length: 200 }, direction);
  return () => {
    const vector = random.pick(topics).map((value) => value + (random.next() - 0.5) * 0.9);
    const length = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0));
    return vector.map((value) => value / length);
  };
}
