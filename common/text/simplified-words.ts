const PAIRS =
  "說说為为認认張张覺觉對对們们執执實实踐践採采納纳贊赞讚赞續续沒没無无別别準准備备計计劃划將将會会許许轉转錄录寫写裡里裏里應应該该當当這这個个從从並并稱称論论點点棄弃";

const SIMPLIFIED = new Map(
  Array.from(PAIRS.matchAll(/(.)(.)/gu), ([, from, to]) => [from!, to!] as const),
);

/**
 * Replaces the traditional characters of common words for saying, thinking and doing by simplified ones, for
 * rules that look for such words, not for readers. The text's length stays.
 */
export function withSimplifiedWords(text: string): string {
  return text.replace(/[\u4e00-\u9fff]/g, (character) => SIMPLIFIED.get(character) ?? character);
}
