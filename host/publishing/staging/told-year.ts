/**
 * Whether the year of a model's date was told rather than guessed, although its quote names none. `nearest`
 * is the same day in the year that is nearest to the record's date, which holds otherwise.
 */
export function isYearTold(
  date: string,
  nearest: string,
  today: Temporal.PlainDate,
  quotes: readonly string[],
  yearTexts: readonly string[],
): boolean {
  return (
    quotes.some((quote) => YEAR_IN_WORDS.test(quote)) ||
    isYearWritten(date.slice(0, 4), yearTexts) ||
    isYearOf(today, date, nearest) ||
    isOnOtherSide(today.toString(), date, nearest, quotes)
  );
}

/** Whether a year is written in one of the texts: alone, in Chinese digits, or at the head of "20191003". */
function isYearWritten(year: string, texts: readonly string[]): boolean {
  const chinese = year.replace(/\d/g, (digit) =>
    digit === "0" ? "[〇○零]" : "〇一二三四五六七八九"[Number(digit)]!,
  );
  const written = new RegExp(`(?<!\\d)${year}(?:[01]\\d[0-3]\\d)?(?!\\d)|${chinese}`);
  return texts.some((text) => written.test(text));
}

/** "去年", "当年", "三年前", "next year". */
const YEAR_IN_WORDS =
  /[去前今明后後次翌同当當那]年|上一年|年前|\b(?:last|this|next|(?:the )?(?:same|previous|following)) year\b|\byears? (?:ago|later)\b/i;

/** "要搬家" and "将于", but neither "重要" nor "要求". */
const PLANNED =
  /(?<![重主首])要(?![求点點])|[将將][于於在会會]|即[将將]|打算|[计計][划劃]|[准準][备備]|[预預][计計]|[别別]忘|[记記]得|截止|到期|\b(?:will|going to|plan)/i;

/** Whether the nearest year would make what is over a plan, or a plan something that is over. */
function isOnOtherSide(
  today: string,
  date: string,
  nearest: string,
  quotes: readonly string[],
): boolean {
  if (nearest > today) return !quotes.some(mayBeToCome);
  return date > today && quotes.some((quote) => PLANNED.test(quote));
}

/** Whether a quote speaks of what is still to come. One that is nothing but a date may. */
function mayBeToCome(quote: string): boolean {
  return PLANNED.test(quote) || !/[^\P{L}月日号]/u.test(quote);
}

/** A date in the record's own year is kept when the nearest such day is further from the record than this. */
const NEAR_DAYS = 60;

/** Whether a date is in the record's own year while the nearest such day is too far from the record's date. */
function isYearOf(today: Temporal.PlainDate, date: string, nearest: string): boolean {
  const distance = Math.abs(today.until(nearest.slice(0, 10)).total("days"));
  return Number(date.slice(0, 4)) === today.year && distance > NEAR_DAYS;
}
