import type { ZoomLevel } from "#vocabulary";
import { Conditions, LISTED, pageLimit } from "./conditions.ts";
import type { SqlDatabase, SqlRow } from "./driver.ts";
import {
  addNewest,
  addRange,
  dayOf,
  eventsBy,
  isTime,
  precisionsAt,
  type TimeColumn,
} from "./event-times.ts";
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
  if (from) conditions.add(`(valid_to IS NULL OR ${dayOf("valid_to")} >= julianday(?))`, from);
  if (to) conditions.add(`${dayOf("valid_from")} < julianday(?)`, to);
  return conditions;
}

/** Reads a page with its figures as one state of the library. */
export function readMemoryPage(db: SqlDatabase, query: MemoryListQuery): MemoryPage {
  const { column, conditions } = selectionOf(query);
  return db.transaction(() => {
    const total = db
      .prepare<{ total: number }>(
        `SELECT count(*) AS total FROM ${eventsBy(column)} WHERE ${conditions.sql}`,
      )
      .get(...conditions.parameters)!.total;
    const span = query.mode === "interval" ? readSpan(db, conditions) : {};
    return { ...readItems(db, column, conditions, query), total, ...span };
  });
}

/** The events that a query fits, and the time by which they are sorted. */
function selectionOf(query: MemoryListQuery): { column: TimeColumn; conditions: Conditions } {
  const { mode, zoom } = query;
  if (mode === "floating") {
    const conditions = new Conditions().add(`${USERS_EVENTS} AND ${FLOATING}`);
    return { column: "captured_at", conditions };
  }
  if (mode === "interval") {
    return { column: "valid_from", conditions: lasting(query).add(isTime("valid_from")) };
  }
  const conditions = new Conditions()
    .add(`${USERS_EVENTS} AND ${BOUND} AND ${isTime("occurred_at")}`)
    .add(`time_precision IN ${LISTED}`, zoom ? precisionsAt(zoom) : "[]");
  addRange(conditions, "occurred_at", query);
  return { column: "occurred_at", conditions };
}

function readItems(
  db: SqlDatabase,
  column: TimeColumn,
  conditions: Conditions,
  { cursor, limit: wanted = 500 }: MemoryListQuery,
): Pick<MemoryPage, "items" | "nextCursor"> {
  const limit = pageLimit(wanted, 500);
  const rest = new Conditions().add(conditions.sql, ...conditions.parameters);
  if (cursor) {
    rest.add(`${column} < date(?, '+2 days')`, cursor.sortKey);
    rest.add(`(${dayOf(column)}, event_id) < (?, ?)`, cursor.sortKey, cursor.eventId);
  }
  const rows = newestEvents(db, column, rest, limit + 1);
  const last = rows.length > limit ? rows[limit - 1] : undefined;
  return {
    items: rows.slice(0, limit).map(({ event }) => event),
    nextCursor: last ? { sortKey: last.sortKey, eventId: last.event.eventId } : null,
  };
}

/** The newest events that fit, with the days by which they are sorted; those without a day come last. */
export function newestEvents(
  db: SqlDatabase,
  column: TimeColumn,
  conditions: Conditions,
  limit: number,
): { event: MemoryEventRecord; sortKey: number }[] {
  addNewest(db, conditions, column, limit);
  // Only days are sorted and the rows read afterwards: whole rows take several times as long to sort.
  return db
    .prepare<SqlRow & { sort_key: number }>(
      `WITH newest AS MATERIALIZED (
         SELECT rowid AS place, ${dayOf(column)} AS sort_key FROM ${eventsBy(column)}
         WHERE ${conditions.sql} ORDER BY sort_key DESC, event_id DESC LIMIT ?
       )
       SELECT memory_events.*, sort_key FROM newest CROSS JOIN memory_events ON rowid = place
       ORDER BY sort_key DESC, event_id DESC`,
    )
    .all(...conditions.parameters, limit)
    .map((row) => ({ event: EVENTS.toRecord(row), sortKey: row.sort_key }));
}

/** An end before its start, as a model may have read it, doesn't count as one. */
function readSpan(db: SqlDatabase, conditions: Conditions): IntervalSpan {
  return db
    .prepare<IntervalSpan>(
      `WITH spans AS (
         SELECT event_id, valid_from, valid_to, ${dayOf("valid_from")} AS first_day,
                ${dayOf("valid_to")} AS last_day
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
