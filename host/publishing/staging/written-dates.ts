// Dates as people write them: 2026年11月18日, 2026/11, 11.18, 下周三.

/** A time in ISO form, as exact as it was written. */
export type WrittenTime = { occurredAt: string; precision: "day" | "week" | "month" | "year" };

const FULL_DATE = /^(\d{4})[年/.-](\d{1,2})[月/.-](\d{1,2})[日号]?$/;
const YEAR_MONTH = /^(\d{4})(?:年(\d{1,2})月份?|[/.](\d{1,2}))$/;
const YEAR = /^(\d{4})年$/;
const MONTH_DAY = /^(?:(\d{1,2})月(\d{1,2})[日号]?|(\d{1,2})[/.-](\d{1,2}))$/;
const WEEKDAY = /^([上下本这])个?(?:周|星期|礼拜)([一二三四五六日天])$/;

/**
 * Reads a text that is one date; null when it is none, or none that exists. Without a year, the date
 * nearest to the reference date is meant.
 */
export function readDate(text: string, today: Temporal.PlainDate | null): WrittenTime | null {
  const written = text.replace(/\s+/g, "");
  const full = FULL_DATE.exec(written);
  if (full) return day(dateOf(Number(full[1]), Number(full[2]), Number(full[3])));

  const yearMonth = YEAR_MONTH.exec(written);
  if (yearMonth) {
    const month = Number(yearMonth[2] ?? yearMonth[3]);
    if (month < 1 || month > 12) return null;
    const occurredAt = `${yearMonth[1]}-${String(month).padStart(2, "0")}`;
    return { occurredAt, precision: "month" };
  }
  const year = YEAR.exec(written)?.[1];
  if (year) return { occurredAt: year, precision: "year" };
  if (!today) return null;
  const monthDay = MONTH_DAY.exec(written);
  if (monthDay) {
    const [month, date] = monthDay.slice(1).filter(Boolean).map(Number);
    return day(nearest(month!, date!, today));
  }
  const weekday = WEEKDAY.exec(written);
  if (weekday) {
    const weeks = { 上: -1, 下: 1 }[weekday[1]!] ?? 0;
    const index = "一二三四五六日".indexOf(weekday[2]!.replace("天", "日"));
    return day(today.add({ days: 1 - today.dayOfWeek + 7 * weeks + index }));
  }
  return null;
}

/** A date in a quote; `yearless` when the quote leaves the year open. */
export type DateMention = { occurredAt: string; yearless: boolean };

const MENTION = new RegExp(
  [
    /\d{4}\s*[年/.-]\s*\d{1,2}\s*[月/.-]\s*\d{1,2}(?:\s*[日号])?/,
    /\d{4}\s*年\s*\d{1,2}\s*月/,
    /\d{4}-\d{2}/,
    /(?<![\d/.-])\d{1,2}\s*月\s*\d{1,2}(?:\s*[日号])?/,
    /(?<![\d/.-])\d{1,2}[/.-]\d{1,2}(?![\d/.-])/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "g",
);

export function dateMentions(quote: string, today: Temporal.PlainDate | null): DateMention[] {
  return Array.from(quote.matchAll(MENTION), ([text]) => {
    const occurredAt = /^\d{4}-\d{2}$/.test(text) ? text : readDate(text, today)?.occurredAt;
    return occurredAt ? [{ occurredAt, yearless: !/^\d{4}/.test(text) }] : [];
  }).flat();
}

function day(date: Temporal.PlainDate | null): WrittenTime | null {
  return date && { occurredAt: date.toString(), precision: "day" };
}

function dateOf(year: number, month: number, day: number): Temporal.PlainDate | null {
  try {
    return Temporal.PlainDate.from({ year, month, day }, { overflow: "reject" });
  } catch {
    return null;
  }
}

/** Of two dates equally near, the earlier one. */
function nearest(month: number, day: number, today: Temporal.PlainDate): Temporal.PlainDate | null {
  const distance = (date: Temporal.PlainDate) => Math.abs(today.until(date).days);
  return [-1, 0, 1]
    .map((years) => dateOf(today.year + years, month, day))
    .filter((date) => date !== null)
    .reduce<Temporal.PlainDate | null>(
      (best, date) => (best && distance(best) <= distance(date) ? best : date),
      null,
    );
}
