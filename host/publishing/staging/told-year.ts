/**
 * In days, how far from a record the last such day may lie, and the next one: in early January, the 28th of December was
 * last week, though models like to write the record's own year.
 */
const FARTHEST = { past: 366, ahead: 366 - 14 };

/**
 * Whether a model has guessed the year of a date whose quotes leave it open. It was told the record's date and knows
 * whether something is over or planned, so it chooses well between the last such day and the next one. Any other year
 * must be told somewhere; so must an earlier one where the quotes are nothing but a date, and `nearest`, the same day in
 * the year nearest to the record, is still to come this year.
 */
export function isYearGuessed(
  date: string,
  nearest: string,
  today: Temporal.PlainDate,
  quotes: readonly string[],
  yearTexts: readonly string[],
): boolean {
  const ahead = today.until(date.slice(0, 10)).total("days");
  const isFar = ahead > FARTHEST.ahead || -ahead > FARTHEST.past;
  const isOnlyDate = quotes.every((quote) => !/[^\P{L}月日号]/u.test(quote));
  const isToCome = nearest > today.toString() && nearest.startsWith(`${today.year}`);
  if (!isFar && !(isOnlyDate && isToCome)) return false;
  const year = date.slice(0, 4);
  const texts = [...quotes, ...yearTexts];
  // "Happy New Year" at the head of a letter doesn't tell that the end of the year is meant.
  const worded = Number(year) === today.year ? quotes : texts;
  const written = writtenYear(year);
  return !texts.some((text) => written.test(text)) && !worded.some((text) => IN_WORDS.test(text));
}

/** "三年前", "last year". */
const IN_WORDS = /[^\d\s]年|\byears?\b/i;

/** A year alone, in Chinese digits, or at the head of "20191003". */
function writtenYear(year: string): RegExp {
  const chinese = year.replace(/\d/g, (digit) =>
    digit === "0" ? "[〇○零]" : "〇一二三四五六七八九"[Number(digit)]!,
  );
  return new RegExp(String.raw`(?<!\d)${year}(?:[01]\d[0-3]\d)?(?!\d)|${chinese}`);
}
