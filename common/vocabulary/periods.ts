// The periods of the timeline, in the computer's own calendar. Each has a key such as "2024-03" and a
// number: the periods of one granularity are numbered without gaps, so no list of them is needed.
import { localMidnight, parseCalendarDate } from "./dates.ts";

/** From coarse to fine. A month has four weeks; the last one runs from the 22nd to the month's end. */
export const Granularity = ["year", "month", "week", "day"] as const;
export type Granularity = (typeof Granularity)[number];

const DAY_MS = 86_400_000;
/** The instants that can be written with a year of four digits. */
const FIRST_MS = Date.parse("0000-01-01T00:00:00.000Z");
const LAST_MS = Date.parse("9999-12-31T23:59:59.999Z");

/** Year, month and day; month and day count from 1. */
type Day = [year: number, month: number, day: number];

const weekOf = (day: number) => Math.min(4, Math.ceil(day / 7));

function numberOf([year, month, day]: Day, gran: Granularity): number {
  if (gran === "year") return year;
  if (gran === "day") return new Date(0).setUTCFullYear(year, month - 1, day) / DAY_MS;
  const months = year * 12 + month - 1;
  return gran === "month" ? months : months * 4 + weekOf(day) - 1;
}

function firstDayOf(period: number, gran: Granularity): Day {
  if (gran === "year") return [period, 1, 1];
  if (gran === "day") {
    const date = new Date(period * DAY_MS);
    return [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()];
  }
  const months = gran === "month" ? period : Math.floor(period / 4);
  return [Math.floor(months / 12), (months % 12) + 1, gran === "month" ? 1 : (period % 4) * 7 + 1];
}

/** The number of the period in which a point in time lies. */
export function periodAt(date: Date, gran: Granularity): number {
  return numberOf([date.getFullYear(), date.getMonth() + 1, date.getDate()], gran);
}

/** The local midnight at which a period begins. */
export function periodStart(period: number, gran: Granularity): Date {
  return localMidnight(...firstDayOf(period, gran));
}

/** "2024", "2024-03", "2024-03-02" (a day, or the month's second week). Keys sort as their periods do. */
export function periodKey(period: number, gran: Granularity): string {
  const [year, month, day] = firstDayOf(period, gran);
  const inYear = { year: [], month: [month], week: [month, weekOf(day)], day: [month, day] }[gran];
  const padded = inYear.map((part) => String(part).padStart(2, "0"));
  return [String(year).padStart(4, "0"), ...padded].join("-");
}

/** What a period is called: its key, but a week, whose key reads like a day, goes by its days. */
export function periodName(period: number, gran: Granularity): string {
  if (gran !== "week") return periodKey(period, gran);
  const [first, next] = [period, period + 1].map((week) => numberOf(firstDayOf(week, gran), "day"));
  return `${periodKey(first!, "day")}–${periodKey(next! - 1, "day").slice(-2)}`;
}

export function periodOfKey(key: string, gran: Granularity): number {
  const [year = NaN, month = 1, last = 1] = key.split("-").map(Number);
  return numberOf([year, month, gran === "week" ? (last - 1) * 7 + 1 : last], gran);
}

/** The key of the period in which a stored time lies; empty when the text is no calendar date. */
export function bucketKey(time: string, gran: Granularity): string {
  const date = parseCalendarDate(time);
  return date ? periodKey(periodAt(date, gran), gran) : "";
}

/** The instants of a period: from its first midnight up to, and without, that of the next period. */
export function bucketRange(key: string, gran: Granularity): { from: string; to: string } {
  const period = periodOfKey(key, gran);
  const startOf = (number: number) =>
    new Date(Math.min(Math.max(+periodStart(number, gran), FIRST_MS), LAST_MS)).toISOString();
  return { from: startOf(period), to: startOf(period + 1) };
}
