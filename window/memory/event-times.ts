import type { TimelineItem } from "#api";
import { bucketKey, calendarTime, parseCalendarDate } from "#vocabulary";
import { i18n } from "#window/lib";

const BARE_DATE = /^\d{4}(-\d{2}){0,2}$/;

const padded = (number: number, digits = 2) => String(number).padStart(digits, "0");

/** When a memory happened, or else when it is due. */
export function occurredLabel({
  occurredAt,
  dueAt,
  timePrecision,
}: Pick<TimelineItem, "occurredAt" | "dueAt" | "timePrecision">): string {
  if (occurredAt) return dayLabel(occurredAt, timePrecision);
  const day = dueAt && dayLabel(dueAt);
  return day ? i18n.t("memory:memory.dueOn", { day }) : i18n.t("memory:memory.noTime");
}

/** A time never more exactly than it was told, and without the time of day. */
function dayLabel(time: string, precision?: TimelineItem["timePrecision"]): string {
  const gran = precision === "year" || precision === "month" ? precision : "day";
  const key = bucketKey(time, gran);
  return !key || (BARE_DATE.test(time) && time.length < key.length) ? time : key;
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
