import { localMidnight, parseCalendarDate } from "./dates.ts";

/** The periods into which the timeline is cut. A month has four weeks; the last takes the days left over. */
export const Granularity = ["year", "month", "week", "day"] as const;
export type Granularity = (typeof Granularity)[number];

const LAST_WEEK = 4;

/**
 * The period of a time in the local calendar: 2026, 2026-03, or 2026-03-02 for a day as for the month's second
 * week. Keys of one granularity sort by time as texts. What is no time has the empty key.
 */
export function bucketKey(time: string, granularity: Granularity): string {
  const date = parseCalendarDate(time);
  if (!date) return "";
  const year = String(date.getFullYear()).padStart(4, "0");
  if (granularity === "year") return year;
  const month = `${year}-${twoDigits(date.getMonth() + 1)}`;
  if (granularity === "month") return month;
  const day = date.getDate();
  return `${month}-${twoDigits(granularity === "day" ? day : Math.min(LAST_WEEK, Math.ceil(day / 7)))}`;
}

/** The times that have this key: from one local midnight up to, not including, another. */
export function bucketRange(key: string, granularity: Granularity): { from: string; to: string } {
  const [year = 1, month = 1, part = 1] = key.split("-").map(Number);
  const day = (ofMonth: number, monthsLater = 0) =>
    localMidnight(year, month + monthsLater, ofMonth).toISOString();
  if (granularity === "year") return { from: day(1), to: day(1, 12) };
  if (granularity === "month") return { from: day(1), to: day(1, 1) };
  if (granularity === "day") return { from: day(part), to: day(part + 1) };
  return { from: day(part * 7 - 6), to: part === LAST_WEEK ? day(1, 1) : day(part * 7 + 1) };
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
