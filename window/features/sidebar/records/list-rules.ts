import type { SourceListItem } from "#api";
import { formatDateTime } from "#window/lib";
import { sourceStatus, type SourceStatus } from "#window/records";

export const SOURCE_RANGES = ["7d", "30d", "90d", "all"] as const;
export type SourceRange = (typeof SOURCE_RANGES)[number];

const DAY_MS = 86_400_000;
const RANKS: Partial<Record<SourceStatus, number>> = {
  pending: 0,
  queued: 1,
  running: 1,
  waiting: 1,
};
const rankOf = (record: SourceListItem) => RANKS[sourceStatus(record)] ?? 2;

/** What needs the user first, then what is being read; otherwise the order stays. */
export const sortSources = (records: readonly SourceListItem[]): SourceListItem[] =>
  records.toSorted((a, b) => rankOf(a) - rankOf(b));

export const rangeStart = (range: SourceRange, now = Date.now()): number | null =>
  range === "all" ? null : now - Number.parseInt(range) * DAY_MS;

export const inRange = ({ capturedAt }: SourceListItem, start: number | null): boolean =>
  start === null || Date.parse(capturedAt) >= start;

/** Pages go back in time: once one has passed the range's start, no later one can hold a record of it. */
export function rangeMayContinue(loaded: readonly SourceListItem[], start: number | null): boolean {
  const oldest = loaded.at(-1);
  return !oldest || inRange(oldest, start);
}

/** When a record was finished: the time alone on the day of its capture, else with month and day. */
export function finishedLabel(capturedAt: string, extractedAt: string): string {
  const finished = formatDateTime(extractedAt);
  return finished.slice(finished.slice(0, 10) === formatDateTime(capturedAt).slice(0, 10) ? 11 : 5);
}
