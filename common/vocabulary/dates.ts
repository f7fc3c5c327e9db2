const BARE = /^(\d{4})(?:-(\d{2})(?:-(\d{2}))?)?$/;
const DATE_TIME = /^(\d{4})-(\d{2})-(\d{2})[T ]/;

/**
 * The point in time of a stored date text, or null. A year, month or day means local midnight of
 * its first day: a coordinate for sorting and bucketing, never to be stored or shown.
 */
export function parseCalendarDate(text: string): Date | null {
  const trimmed = text.trim();
  const bare = BARE.exec(trimmed);
  const parts = bare ?? DATE_TIME.exec(trimmed);
  if (!parts) return null;
  const [year, month, day] = [Number(parts[1]), Number(parts[2] ?? 1), Number(parts[3] ?? 1)];
  if (!isCalendarDay(year, month, day)) return null;
  const date = bare ? localMidnight(year, month, day) : new Date(trimmed.replace(" ", "T"));
  return Number.isNaN(date.getTime()) ? null : date;
}

/** The same point in milliseconds since the epoch, or null. */
export function calendarTime(text: string): number | null {
  return parseCalendarDate(text)?.getTime() ?? null;
}

function isCalendarDay(year: number, month: number, day: number): boolean {
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day);
  return (
    date.getUTCFullYear() === year && date.getUTCMonth() === month - 1 && date.getUTCDate() === day
  );
}

/** A month or a day beyond its end rolls over. */
export function localMidnight(year: number, month: number, day: number): Date {
  // The Date constructor would read the years 0 to 99 as 1900 to 1999.
  const date = new Date(2000, 0, 1);
  date.setFullYear(year, month - 1, day);
  return date;
}
