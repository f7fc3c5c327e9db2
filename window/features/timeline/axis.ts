// The axis and the five periods of it that are shown. Periods are numbers (see `periodAt`), so an axis
// of nine thousand years costs no more than one of a single year.
import type { TimelineBucketsResponse, TimelineDetail } from "#api";
import {
  calendarTime,
  Granularity,
  parseCalendarDate,
  periodAt,
  periodOfKey,
  periodStart,
} from "#vocabulary";
import { clamp } from "#window/canvas";

/** How many periods are shown at a time. */
const WINDOW_SIZE = 5;

export interface Axis {
  gran: Granularity;
  first: number;
  last: number;
  /** Where the timeline opens: at the latest memories, also when they are still to come. */
  home: number;
  now: Date;
}

/** The periods shown: the first of them, and which of them is selected, from 0 to 4. */
export interface TimelineWindow {
  start: number;
  sel: number;
}

/** From January of the earliest memory's year to today or to the latest memory, whichever is later. */
export function axisOf(
  response: TimelineBucketsResponse | undefined,
  gran: Granularity,
  now = new Date(),
): Axis {
  const earliest = parseCalendarDate(response?.earliest ?? "") ?? now;
  const firstYear = Math.min(earliest.getFullYear(), now.getFullYear());
  const today = periodAt(now, gran);
  const latest = response?.buckets.at(-1);
  const home = latest ? periodOfKey(latest.key, gran) : today;
  const first = periodAt(periodStart(firstYear, "year"), gran);
  return { gran, first, last: Math.max(today, home), home, now };
}

const clampStart = (start: number, { first, last }: Axis) =>
  clamp(start, first, Math.max(first, last - WINDOW_SIZE + 1));

/** The window that has `period` selected at position `sel`, or as near to it as the axis allows. */
function windowWith(period: number, sel: number, axis: Axis): TimelineWindow {
  const start = clampStart(period - sel, axis);
  return { start, sel: period - start };
}

/** A chosen window as far as it lies on the axis; without one, its home stands at the right. */
export function shownWindow(chosen: TimelineWindow | undefined, axis: Axis): TimelineWindow {
  const { start, sel } = chosen ?? { start: axis.home - WINDOW_SIZE + 1, sel: WINDOW_SIZE - 1 };
  const period = clamp(start + sel, axis.first, axis.last);
  return windowWith(period, sel, axis);
}

export function periodsIn({ start }: TimelineWindow, axis: Axis): number[] {
  const length = Math.min(WINDOW_SIZE, axis.last - start + 1);
  return Array.from({ length }, (_, index) => start + index);
}

/** The selection keeps its position in the window, and so moves on to another period. */
export const shifted = ({ start, sel }: TimelineWindow, steps: number, axis: Axis) => ({
  start: clampStart(start + steps, axis),
  sel,
});

/** The selection goes on to the neighbouring period; at the window's edge the window follows. */
export const stepped = ({ start, sel }: TimelineWindow, direction: -1 | 1, axis: Axis) =>
  windowWith(
    clamp(start + sel + direction, axis.first, axis.last),
    clamp(sel + direction, 0, WINDOW_SIZE - 1),
    axis,
  );

const centredOn = (period: number, axis: Axis) => windowWith(period, 2, axis);

/** The window around the nearest of the `filled` periods beyond its edge, else at that end of the axis. */
export function leapt(
  { start }: TimelineWindow,
  direction: -1 | 1,
  filled: number[],
  axis: Axis,
): TimelineWindow {
  const period =
    direction < 0
      ? (filled.findLast((other) => other < start) ?? axis.first)
      : (filled.find((other) => other >= start + WINDOW_SIZE) ?? axis.last);
  return centredOn(period, axis);
}

/** The next finer granularity, and its window into a period: a year's middle, else the period's beginning. */
export function drill(period: number, { gran, now }: Axis) {
  const finer = Granularity[Granularity.indexOf(gran) + 1];
  if (!finer) return null;
  const first = periodAt(periodStart(period, gran), finer);
  // Of the current year only the months up to now count.
  const inside = gran === "year" ? Math.min(12, periodAt(now, finer) - first + 1) : 0;
  const start = first + Math.max(0, Math.floor((inside - WINDOW_SIZE) / 2));
  return { gran: finer, window: { start, sel: 0 } };
}

export type EventTimes = Pick<
  TimelineDetail,
  "occurredAt" | "validFrom" | "validTo" | "timePrecision"
>;

/** The current granularity, unless it is finer than the memory's time was told. */
export function granularityFor(times: EventTimes, current: Granularity): Granularity {
  const start = times.occurredAt ? "" : (times.validFrom ?? "");
  let precision = times.timePrecision;
  if (/^\d{4}$/.test(start)) precision = "year";
  if (/^\d{4}-\d{2}$/.test(start)) precision = "month";
  return Granularity.find((gran) => gran === precision || gran === current)!;
}

/** The window that shows a memory; null when it has no place on the axis, or is an interval in sight. */
export function windowFor(
  { occurredAt, validFrom, validTo }: EventTimes,
  shown: TimelineWindow,
  axis: Axis,
): TimelineWindow | null {
  const anchor = parseCalendarDate(occurredAt ?? validFrom ?? "");
  if (!anchor) return null;
  const period = periodAt(anchor, axis.gran);
  if (!occurredAt) {
    const end = validTo ? calendarTime(validTo) : Math.max(+anchor, +axis.now);
    const reachesWindow = end !== null && end >= +periodStart(shown.start, axis.gran);
    if (reachesWindow && period < shown.start + WINDOW_SIZE) return null;
  }
  return period < axis.first || period > axis.last ? null : centredOn(period, axis);
}
