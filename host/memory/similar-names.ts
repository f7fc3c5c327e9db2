import { nameShingles } from "#store";

/** The least Jaccard similarity of two names' character pairs. */
const SIMILAR_NAME_JACCARD = 0.9;
const FEWEST_CHARACTERS = 4;
const LEAST_ENTROPY = 1.5;

/** Whether some name of one list and some name of the other, all in normal form, are nearly the same. */
export function similarNames(names: readonly string[], others: readonly string[]): boolean {
  const shingles = names.filter(similarNameEligible).map(nameShingles);
  const otherShingles = others.filter(similarNameEligible).map(nameShingles);
  return shingles.some((pairs) =>
    otherShingles.some((otherPairs) => shingleJaccard(pairs, otherPairs) >= SIMILAR_NAME_JACCARD),
  );
}

/** Short and repetitive names resemble each other without meaning the same. */
export function similarNameEligible(name: string): boolean {
  return Array.from(name).length >= FEWEST_CHARACTERS && nameEntropy(name) >= LEAST_ENTROPY;
}

function shingleJaccard(pairs: ReadonlySet<string>, others: ReadonlySet<string>): number {
  return pairs.intersection(others).size / pairs.union(others).size;
}

/** The Shannon entropy of a name's characters, in bits. */
function nameEntropy(name: string): number {
  const characters = Array.from(name);
  const counts = Map.groupBy(characters, (character) => character);
  return [...counts.values()].reduce((entropy, { length }) => {
    const share = length / characters.length;
    return entropy - share * Math.log2(share);
  }, 0);
}
