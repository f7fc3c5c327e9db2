import { SeededRandom } from "./random.ts";

/** A language's everyday words. Beyond them lies an endless tail of names, terms and misspellings. */
const EVERYDAY_WORDS = 10_000;
/** The share of a text's words that come from the tail. */
const TAIL_SHARE = 0.1;
/** Ranks of words that one would search for: each stands in one of some hundreds or thousands of chunks. */
const RARE_RANKS = { from: 500, to: 5000 };
const PEOPLE = 2000;

const CHARACTERS = Array.from({ length: 1500 }, (_, i) => String.fromCodePoint(0x4e00 + i * 13));
const SYLLABLES =
  "ba be bi do du fa ge ka ki la le lo ma me mi na ne no pa po ra re ri sa so ta te ti vo zu".split(
    " ",
  );

/**
 * Chinese and English words as uneven as real ones: a few stand in every text, and however much is
 * written, about half of the distinct words have come up only once.
 */
export class Words {
  /** The names of the people in this life, those who come up most first. */
  readonly people: string[];
  readonly #random: SeededRandom;
  readonly #language: number;

  constructor(random: SeededRandom) {
    this.#random = random;
    this.#language = random.below(2 ** 31);
    const people = new Set<string>();
    while (people.size < PEOPLE) people.add(spell(random, CHARACTERS, 3));
    this.people = [...people];
  }

  /** A text of so many words: sentences of Chinese with English words between them. */
  text(words: number): string {
    const parts: string[] = [];
    for (let i = 0; i < words; i++) {
      parts.push(this.#random.next() < 0.2 ? ` ${this.english()} ` : this.chinese(1));
      if (i % 12 === 11) parts.push("。");
    }
    return parts.join("").trim();
  }

  /** So many Chinese words in a row. */
  chinese(words: number, rarity: Rarity = "any"): string {
    let text = "";
    for (let i = 0; i < words; i++) text += spell(this.#nextWord(rarity), CHARACTERS, 2);
    return text;
  }

  english(rarity: Rarity = "any"): string {
    const word = this.#nextWord(rarity);
    return spell(word, SYLLABLES, 3 + word.below(3));
  }

  /** Someone's name. The same people come up again and again, the closest in every tenth mention. */
  person(): string {
    return this.#random.pickCommon(this.people);
  }

  /** The choices that spell a word; they depend on nothing but the word's rank. */
  #nextWord(rarity: Rarity): SeededRandom {
    return new SeededRandom(this.#language + Math.imul(this.#nextRank(rarity), 0x9e3779b1));
  }

  /** Zipf's law: an everyday word's frequency falls with its rank, in the tail with the rank's square. */
  #nextRank(rarity: Rarity): number {
    const random = this.#random;
    if (rarity === "rare") return RARE_RANKS.from + random.below(RARE_RANKS.to - RARE_RANKS.from);
    return Math.floor(
      random.next() < TAIL_SHARE
        ? EVERYDAY_WORDS / (1 - random.next())
        : EVERYDAY_WORDS ** random.next(),
    );
  }
}

type Rarity = "any" | "rare";

function spell(random: SeededRandom, parts: readonly string[], length: number): string {
  let word = "";
  for (let i = 0; i < length; i++) word += random.pick(parts);
  return word;
}
