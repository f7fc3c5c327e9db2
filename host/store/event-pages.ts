import type { ZoomLevel } from "#vocabulary";
import { Conditions, LISTED, pageLimit } from "./conditions.ts";
import type { SqlDatabase, SqlRow } from "./driver.ts";
import { OCCURRED_KEY, precisionsAt, VALID_FROM_KEY, VALID_TO_KEY } from "./event-times.ts";
import { EVENTS, type MemoryEventRecord } from "./memory-event-records.ts";

/** The user's own events, as far as they are shown. */
export const USERS_EVENTS =
  "subject_kind = 'self' AND lifecycle_status = 'active' AND visibility <> 'hidden'";

/** Events at a settled time; those that lasted are apart. */
export const BOUND = "time_status = 'bound' AND valid_from IS NULL";

/** Events whose time nobody knows yet. */
export const FLOATING = "time_status IN ('unknown', 'candidate') AND valid_from IS NULL";

/** The last item of a page: what it was sorted by, and its id. */
export type MemoryPageCursor = { sortKey: number; eventId: string };

export type MemoryListQuery = {
  mode: "bound" | "floating" | "interval";
  /** Needed for events at a settled time. */
  zoom?: ZoomLevel | undefined;
  from?: string | undefined;
  to?: string | undefined;
  cursor?: MemoryPageCursor | undefined;
  limit?: number | undefined;
};

export type MemoryPage = {
  items: MemoryEventRecord[];
  /** All events that the query fits, on whatever page. */
  total: number;
  nextCursor: MemoryPageCursor | null;
} & Partial<IntervalSpan>;

/** What the events that lasted span together. */
type IntervalSpan = { ongoingCount: number; earliest: string | null; latest: string | null };

/** The user's events that lasted and touch this stretch of time. */
export function lasting({ from, to }: { from?: string | undefined; to?: string | undefined }) {
  const conditions = new Conditions().add(`${USERS_EVENTS} AND valid_from IS NOT NULL`);
  if (from) conditions.add(`(valid_to IS NULL OR ${VALID_TO_KEY} >= julianday(?))`, from);
  if (to) conditions.add(`${VALID_FROM_KEY} < julianday(?)`, to);
  return conditions;
}

/** Reads a page with its figures as one state of the library. */
export function readMemoryPage(db: SqlDatabase, query: MemoryListQuery): MemoryPage {
  const { key, conditions } = selectionOf(query);
  return db.transaction(() => {
    const total = db
      .prepare<{ total: number }>(
        `SELECT count(*) AS total FROM memory_events WHERE ${conditions.sql}`,
      )
      .get(...conditions.parameters)!.total;
    const span = query.mode === "interval" ? readSpan(db, conditions) : {};
    return { ...readItems(db, key, conditions, query), total, ...span };
  });
}

function selectionOf(query: MemoryListQuery): { key: string; conditions: Conditions } {
  const { mode, zoom, from, to } = query;
  if (mode === "floating") {
    const conditions = new Conditions().add(`${USERS_EVENTS} AND ${FLOATING}`);
    return { key: "julianday(captured_at)", conditions };
  }
  if (mode === "interval") {
    const conditions = lasting({ from, to }).add(`${VALID_FROM_KEY} IS NOT NULL`);
    return { key: VALID_FROM_KEY, conditions };
  }
  const conditions = new Conditions()
    .add(`${USERS_EVENTS} AND ${BOUND} AND ${OCCURRED_KEY} IS NOT NULL`)
    .add(`time_precision IN ${LISTED}`, zoom ? precisionsAt(zoom) : "[]");
  if (from) conditions.add(`${OCCURRED_KEY} >= julianday(?)`, from);
  if (to) conditions.add(`${OCCURRED_KEY} < julianday(?)`, to);
  return { key: OCCURRED_KEY, conditions };
}

function readItems(db: SqlDatabase, key: string, all: Conditions, query: MemoryListQuery) {
  const { cursor } = query;
  const limit = pageLimit(query.limit ?? 500, 500);
  const rest = cursor ? `(${key}, event_id) < (?, ?)` : "TRUE";
  const rows = db
    .prepare<SqlRow & { sort_key: number }>(
      `SELECT *, ${key} AS sort_key FROM memory_events WHERE ${all.sql} AND ${rest}
       ORDER BY sort_key DESC, event_id DESC LIMIT ?`,
    )
    .all(...all.parameters, ...(cursor ? [cursor.sortKey, cursor.eventId] : []), limit + 1);
  const items = rows.slice(0, limit).map(EVENTS.toRecord);
  const last = items.at(-1);
  const more = rows.length > limit && last;
  const nextCursor = more ? { sortKey: rows[limit - 1]!.sort_key, eventId: last.eventId } : null;
  return { items, nextCursor };
}

/** An end before its start, as a model may have read it, doesn't count as one. */
function readSpan(db: SqlDatabase, conditions: Conditions): IntervalSpan {
  return db
    .prepare<IntervalSpan>(
      `WITH spans AS (
         SELECT event_id, valid_from, valid_to, ${VALID_FROM_KEY} AS first_day,
                ${VALID_TO_KEY} AS last_day
         FROM memory_events WHERE ${conditions.sql}
       ), ends AS (
         SELECT event_id, valid_to AS at, last_day AS day FROM spans WHERE last_day >= first_day
         UNION ALL
         SELECT event_id, valid_from, first_day FROM spans WHERE NOT coalesce(last_day >= first_day, 0)
       )
       SELECT (SELECT count(*) FROM spans WHERE valid_to IS NULL) AS ongoingCount,
              (SELECT valid_from FROM spans ORDER BY first_day, event_id LIMIT 1) AS earliest,
              (SELECT at FROM ends ORDER BY day DESC, event_id DESC LIMIT 1) AS latest`,
    )
    .get(...conditions.parameters)!;
}
