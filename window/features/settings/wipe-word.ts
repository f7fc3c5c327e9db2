const reduced = (text: string) =>
  text.replaceAll(/[\s「」『』“”‘’"'《》【】()（）[\]]/g, "").toLowerCase();

/** The word counts in any letter case, with blanks, and in the quotes that the question shows it in. */
export const wipeWordMatches = (typed: string, word: string): boolean =>
  reduced(typed) === reduced(word);
