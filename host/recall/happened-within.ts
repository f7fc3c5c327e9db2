import type { SqliteStoreImpl } from "#store";
import type { AskedTime } from "./occurred-within.ts";

/**
 * The ids of what happened in a stretch of time, and of what is due in it and has no other time. In both lists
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
