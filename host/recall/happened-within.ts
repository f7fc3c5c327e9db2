import type { RecallFilters } from "#memory-tools";
import type { MemoryEventRecord, SqliteStoreImpl } from "#store";
import { compareTexts } from "#text";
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
  const events = (filters.sourceIds ?? [])
    .flatMap((sourceId) => memory.listBySourceRef(sourceId, MOST_OF_RECORD))
    .filter((event) => event.visibility !== "hidden" && happenedOrDueWithin(event, filters))
    .toSorted((a, b) => compareTexts(timeOf(b), timeOf(a)));
  // Several of the records may tell of the same event.
  return [...new Set(events.map(({ eventId }) => eventId))].slice(0, limit);
}

const timeOf = ({ occurredAt, dueAt }: MemoryEventRecord) => occurredAt ?? dueAt ?? "";
