import type { SqliteStoreImpl } from "#store";
import type { RecallFilters } from "#memory-tools";
import { happenedOrDueWithin, type AskedTime } from "./occurred-within.ts";

/**
 * The ids of what happened in a stretch of time, and of the tasks that are due in it. In both lists
 * the user's own events come first; then the latest, and of what is due the soonest.
 */
export function happenedWithin(
  { memory }: SqliteStoreImpl,
  { from, until }: AskedTime,
  limit: number,
): string[][] {
  const range = {
    after: from?.toISOString(),
    // SQLite knows no later year.
    before: until && until.getUTCFullYear() <= 9999 ? until.toISOString() : undefined,
    limit,
  };
  const own = memory.timeline(range).map(({ eventId }) => eventId);
  return [[...new Set([...own, ...memory.latestIdsWithin(range)])], memory.dueIdsWithin(range)];
}

/** More events than a record has. */
const MOST_OF_RECORD = 1000;

/** The ids of what some records tell of a stretch of time, the latest first, however much else the library holds. */
export function happenedInRecords(
  { memory }: SqliteStoreImpl,
  filters: RecallFilters,
  limit: number,
): string[] {
  return (filters.sourceIds ?? [])
    .flatMap((sourceId) => memory.listBySourceRef(sourceId, MOST_OF_RECORD))
    .filter(({ visibility }) => visibility !== "hidden")
    .filter((event) => happenedOrDueWithin(event, filters))
    .map(({ eventId }) => eventId)
    .slice(0, limit);
}
