/** How many dimensions stand for a vector. */
const TOKENS = 8;
/** The most items that are visited in one bucket, and the most that a search returns. */
export const MOST_NEAR = 64;

/** An index for approximate nearest neighbours: vectors are alike when their strongest dimensions are the same. */
export class SignBuckets<Item> {
  readonly #buckets = new Map<number, Set<Item>>();
  readonly #tokensOf = new Map<Item, number[]>();

  /** Files an item under a vector, in place of its former one. */
  put(item: Item, vector: Float64Array): void {
    for (const token of this.#tokensOf.get(item) ?? []) this.#buckets.get(token)!.delete(item);
    const tokens = signTokens(vector);
    for (const token of tokens) this.#buckets.getOrInsertComputed(token, () => new Set()).add(item);
    this.#tokensOf.set(item, tokens);
  }

  /** Those that share the most tokens with the vector come first. */
  near(vector: Float64Array): Item[] {
    const shared = new Map<Item, number>();
    for (const token of signTokens(vector)) {
      let visited = 0;
      for (const item of this.#buckets.get(token) ?? []) {
        if (++visited > MOST_NEAR) break;
        shared.set(item, (shared.get(item) ?? 0) + 1);
      }
    }
    const byCount = Array.from({ length: TOKENS }, (): Item[] => []);
    shared.forEach((count, item) => byCount[TOKENS - count]!.push(item));
    return ([] as Item[]).concat(...byCount).slice(0, MOST_NEAR);
  }
}

/** The dimensions of the largest absolute values, the largest first; a token is a dimension with its sign. */
function signTokens(vector: Float64Array): number[] {
  const strongest: number[] = [];
  for (let dimension = 0; dimension < vector.length; dimension++) {
    const size = Math.abs(vector[dimension]!);
    let place = strongest.length;
    while (place > 0 && size > Math.abs(vector[strongest[place - 1]!]!)) place--;
    if (place === TOKENS) continue;
    strongest.splice(place, 0, dimension);
    if (strongest.length > TOKENS) strongest.pop();
  }
  return strongest.map((dimension) => 2 * dimension + (vector[dimension]! < 0 ? 1 : 0));
}
