import { parseCalendarDate, type TimePrecision } from "#vocabulary";

const TYPED = /^(\d{4}(?:-(?:0[1-9]|1[0-2])(?:-(?:0[1-9]|[12]\d|3[01]))?)?)(T.+)?$/;
const PRECISIONS = { 4: "year", 7: "month", 10: "day" } as const;

/**
 * A typed time as it is kept, or what is wrong with it. A year, a month or a day stays as it was written,
 * because it is the same one everywhere; a date with a time becomes the instant that it means.
 */
export function editedDate(
  text: string,
): { occurredAt: string; timePrecision: TimePrecision } | "invalidDate" | "missingDay" {
  const [written, date, time] = TYPED.exec(text.trim()) ?? [];
  if (!written || !date) return "invalidDate";
  if (!parseCalendarDate(date)) return "missingDay";
  if (!time) {
    return { occurredAt: date, timePrecision: PRECISIONS[date.length as keyof typeof PRECISIONS] };
  }
  const instant = parseCalendarDate(written);
  return instant ? { occurredAt: instant.toISOString(), timePrecision: "minute" } : "invalidDate";
}
