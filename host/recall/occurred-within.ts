import type { RecallFilters } from "#memory-tools";
import { parseCalendarDate } from "#vocabulary";

type Range = Pick<RecallFilters, "occurredFrom" | "occurredTo">;

/** Whether a stored time lies in the range; without a time it lies in none. */
export function occurredWithin(occurredAt: string | null, { occurredFrom, occurredTo }: Range) {
  if (!occurredFrom && !occurredTo) return true;
  const time = occurredAt === null ? null : parseCalendarDate(occurredAt);
  if (!time) return false;
  if (occurredFrom && time < dateOf(occurredFrom)) return false;
  return !occurredTo || isUntil(time, occurredTo);
}

/** Throws when a bound can't be read: an empty answer would pass for one that found nothing. */
export function requireReadable({ occurredFrom, occurredTo }: Range): void {
  for (const bound of [occurredFrom, occurredTo]) if (bound) dateOf(bound);
}

/** A bound without a time of day takes in the whole day, month or year that it names. */
function isUntil(time: Date, bound: string): boolean {
  const end = dateOf(bound);
  const { length } = bound.trim();
  if (length > 10) return time <= end;
  if (length === 10) end.setDate(end.getDate() + 1);
  else if (length === 7) end.setMonth(end.getMonth() + 1);
  else end.setFullYear(end.getFullYear() + 1);
  return time < end;
}

function dateOf(bound: string): Date {
  const date = parseCalendarDate(bound);
  if (!date) throw new Error(`时间范围应为 ISO 日期:${bound}`);
  return date;
}
