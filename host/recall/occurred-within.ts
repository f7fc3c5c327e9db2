import type { RecallFilters } from "#memory-tools";
import type { MemoryEventRecord } from "#store";
import { parseCalendarDate } from "#vocabulary";

type Range = Pick<RecallFilters, "occurredFrom" | "occurredTo">;

/** From the first moment that is asked about to the one at which that time is over. */
export type AskedTime = { from: Date | null; until: Date | null };

/** Whether a stored time lies in the range; without a time it lies in none. */
export function occurredWithin(occurredAt: string | null, range: Range): boolean {
  const asked = askedTime(range);
  if (!asked) return true;
  const time = occurredAt === null ? null : parseCalendarDate(occurredAt);
  if (!time || (asked.from && time < asked.from)) return false;
  return !asked.until || time < asked.until;
}

/** Whether an event happened in the range, or is due in it and not yet done: a task may be older than its due day. */
export function happenedOrDueWithin(
  { occurredAt, dueAt, actionStatus }: MemoryEventRecord,
  range: Range,
): boolean {
  const isOver = actionStatus === "done" || actionStatus === "cancelled";
  return (
    occurredWithin(occurredAt ?? dueAt, range) ||
    (!isOver && dueAt !== null && occurredWithin(dueAt, range))
  );
}

/**
 * Null when any time will do. Throws when a bound can't be read: an empty answer would pass for one that
 * found nothing.
 */
export function askedTime({ occurredFrom, occurredTo }: Range): AskedTime | null {
  if (!occurredFrom && !occurredTo) return null;
  return {
    from: occurredFrom ? dateOf(occurredFrom) : null,
    until: occurredTo ? endOf(occurredTo) : null,
  };
}

/** A bound without a time of day takes in the whole day, month or year that it names. */
function endOf(bound: string): Date {
  const end = dateOf(bound);
  const { length } = bound.trim();
  if (length > 10) end.setMilliseconds(end.getMilliseconds() + 1);
  else if (length === 10) end.setDate(end.getDate() + 1);
  else if (length === 7) end.setMonth(end.getMonth() + 1);
  else end.setFullYear(end.getFullYear() + 1);
  return end;
}

function dateOf(bound: string): Date {
  const date = parseCalendarDate(bound);
  if (!date) throw new Error(`时间范围应为 ISO 日期:${bound}`);
  return date;
}
