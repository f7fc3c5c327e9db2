import type { TimelineItem } from "#api";
import { bucketKey, calendarTime, parseCalendarDate } from "#vocabulary";
import { i18n } from "#window/lib";

const BARE_DATE = /^\d{4}(-\d{2}){0,2}$/;

const padded = (number: number, digits = 2) => String(number).padStart(digits, "0");

/** When a memory happened, never more exactly than it was told, and without the time of day. */
export function occurredLabel({
  occurredAt,
  timePrecision,
}: Pick<TimelineItem, "occurredAt" | "timePrecision">): string {
  if (!occurredAt) return i18n.t("memory:memory.noTime");
  const gran = timePrecision === "year" || timePrecision === "month" ? timePrecision : "day";
  const key = bucketKey(occurredAt, gran);
  return !key || (BARE_DATE.test(occurredAt) && occurredAt.length < key.length) ? occurredAt : key;
}

/** One end of a validity interval: a date as it stands, an instant on the local clock. */
function intervalDateLabel(time: string): string {
  const date = parseCalendarDate(time);
  if (!date || BARE_DATE.test(time)) return time;
  const clock = [date.getHours(), date.getMinutes()];
  const ms = date.getMilliseconds();
  if (ms || date.getSeconds()) clock.push(date.getSeconds());
  const fraction = ms ? `.${padded(ms, 3)}` : "";
  return `${bucketKey(time, "day")} ${clock.map((part) => padded(part)).join(":")}${fraction}`;
}

/** "2023-01 — 2024-06". An interval without an end is ongoing once it has begun. */
export function intervalRangeLabel(
  from: string,
  to: string | null | undefined,
  now = Date.now(),
): string {
  const hasBegun = (calendarTime(from) ?? Infinity) <= now;
  const end = to
    ? intervalDateLabel(to)
    : i18n.t(`memory:memory.intervals.${hasBegun ? "ongoing" : "unknown"}`);
  return `${intervalDateLabel(from)} — ${end}`;
}
