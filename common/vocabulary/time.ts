/** The granularity stated in the source, never filled in. */
export const TimePrecision = [
  "minute",
  "hour",
  "day",
  "week",
  "month",
  "year",
  "interval",
  "unknown",
] as const;
export type TimePrecision = (typeof TimePrecision)[number];

export const TimeStatus = ["bound", "candidate", "unknown", "disputed"] as const;
export type TimeStatus = (typeof TimeStatus)[number];

export const ZoomLevel = ["minute", "hour", "day", "week", "month", "year"] as const;
export type ZoomLevel = (typeof ZoomLevel)[number];

/** Coarseness: the higher, the coarser. */
export const PRECISION_RANK: Readonly<Record<TimePrecision, number>> = {
  year: 6,
  month: 5,
  week: 4,
  day: 3,
  hour: 2,
  minute: 1,
  interval: 6,
  unknown: 99,
};

/** Whether a timeline at this zoom shows a memory: at its own precision or coarser, never finer. */
export function visibleAtZoom(precision: TimePrecision, zoom: ZoomLevel): boolean {
  if (precision === "unknown") return false;
  if (precision === "interval") return true;
  return PRECISION_RANK[precision] <= PRECISION_RANK[zoom];
}
