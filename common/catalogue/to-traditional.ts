import { Converter } from "opencc-js/cn2t";

const convert = Converter({ from: "cn", to: "tw" });
const words = new Intl.Segmenter("zh", { granularity: "word" });
const BORDER = "\u200b";

/** Keeps the converter from reading a word across the beginning of a longer one: 轮|回忆, not 轮回|忆. */
const markWords = (text: string) =>
  Array.from(words.segment(text), ({ segment }) =>
    segment.length > 1 ? BORDER + segment : segment,
  ).join("");

/**
 * Character forms of the Taiwan standard, chosen by the surrounding word, the vocabulary unchanged. Keys are
 * Latin and come out as they went in.
 */
export function toTraditional(json: string): string {
  const converted = convert(markWords(json)).replaceAll(BORDER, "");
  // Standing alone, the character means "week", and isn't the surname.
  return converted.replaceAll('"周"', '"週"');
}
