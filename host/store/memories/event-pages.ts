import type { ZoomLevel } from "#vocabulary";
import { Conditions, LISTED, pageLimit } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { addNewest, addRange, dayOf, isTime, precisionsAt } from "./event-times.ts";
import { eventsIn, eventViews, type EventView } from "./event-views.ts";
import { EVENTS, type MemoryEventRecord } from "./memory-event-records.ts";

/** The last item of a page: what it was sorted by, and its id. */
export type MemoryPageCursor = { sortKey: number; eventId: string };

export type MemoryListQuery = {
  /** Events at a settled time unless it says otherwise. */
  mode?: keyof typeof eventViews | undefined;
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

/** The time that all events of the list with a duration span together. */
type IntervalSpan = { ongoingCount: number; earliest: string | null; latest: string | null };

/** Whether an event that lasted touches a stretch of time. */
export function touching({ from, to }: { from?: string | undefined; to?: string | undefined }) {
  const conditions = new Conditions();
  if (from) conditions.add(`(valid_to IS NULL OR ${dayOf("valid_to")} >= julianday(?))`, from);
  if (to) conditions.add(`${dayOf("valid_from")} < julianday(?)`, to);
  return conditions;
}

/** Reads a page with its figures as one state of the library. */
export function readMemoryPage(db: SqlDatabase, query: MemoryListQuery): MemoryPage {
  const view = eventViews[query.mode ?? "bound"];
  const conditions = conditionsOf(query);
  return db.transaction(() => {
    const total = db
      .prepare<{ total: number }>(
        `SELECT count(*) AS total FROM memory_events ${eventsIn(view)} AND ${conditions.sql}`,
      )
      .get(...conditions.parameters)!.total;
    const span = query.mode === "interval" ? readSpan(db, conditions) : {};
    return { ...readItems(db, view, conditions, query), total, ...span };
  });
}

function conditionsOf(query: MemoryListQuery): Conditions {
  if (query.mode === "floating") return new Conditions();
  if (query.mode === "interval") return touching(query).add(isTime("valid_from"));
  const precisions = query.zoom ? precisionsAt(query.zoom) : "[]";
  const conditions = new Conditions()
    .add(isTime("occurred_at"))
    .add(`time_precision IN ${LISTED}`, precisions);
  addRange(conditions, "occurred_at", query);
  return conditions;
}

function readItems(
  db: SqlDatabase,
  view: EventView,
  conditions: Conditions,
  { cursor, limit: wanted = 500 }: MemoryListQuery,
): Pick<MemoryPage, "items" | "nextCursor"> {
  const limit = pageLimit(wanted, 500);
  const rest = new Conditions().add(conditions.sql, ...conditions.parameters);
  if (cursor) {
    rest.add(`${view.column} < date(?, '+2 days')`, cursor.sortKey);
    rest.add(`(${dayOf(view.column)}, event_id) < (?, ?)`, cursor.sortKey, cursor.eventId);
  }
  const items = newestEvents(db, view, rest, limit + 1);
  const more = items.splice(limit).length > 0;
  return { items, nextCursor: more ? cursorAfter(db, view, items.at(-1)!) : null };
}

function cursorAfter(db: SqlDatabase, view: EventView, { eventId }: MemoryEventRecord) {
  return db
    .prepare<MemoryPageCursor>(
      `SELECT ${dayOf(view.column)} AS sortKey, event_id AS eventId
       FROM memory_events WHERE event_id = ?`,
    )
    .get(eventId);
}

/** The newest events of a view; those with an unreadable time come last. */
export function newestEvents(
  db: SqlDatabase,
  view: EventView,
  conditions: Conditions,
  limit: number,
): MemoryEventRecord[] {
  addNewest(db, view, conditions, limit);
  // Only days are sorted and the rows read afterwards: whole rows take several times as long to sort.
  return EVENTS.select(
    db,
    `JOIN (
       SELECT rowid AS place, ${dayOf(view.column)} AS day FROM memory_events ${eventsIn(view)}
       AND ${conditions.sql} ORDER BY day DESC, event_id DESC LIMIT ?
     ) ON memory_events.rowid = place ORDER BY day DESC, event_id DESC`,
    ...conditions.parameters,
    limit,
  );
}

/** An end before the start, as a model may have misread it, is ignored. */
function readSpan(db: SqlDatabase, conditions: Conditions): IntervalSpan {
  return db
    .prepare<IntervalSpan>(
      `WITH spans AS (
         SELECT event_id, valid_from, valid_to, ${dayOf("valid_from")} AS first_day,
                ${dayOf("valid_to")} AS last_day
         FROM memory_events ${eventsIn(eventViews.interval)} AND ${conditions.sql}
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
