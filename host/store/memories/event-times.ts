import { TimePrecision, visibleAtZoom, type ZoomLevel } from "#vocabulary";
import type { Conditions } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { eventsIn, type EventView, type TimeColumn } from "./event-views.ts";

/** The text in a form that SQLite reads: a year or a month begins with its first day. */
function readable(column: TimeColumn): string {
  return `CASE
    WHEN length(${column}) = 4 THEN ${column} || '-01-01'
    WHEN length(${column}) = 7 THEN ${column} || '-01'
    WHEN substr(${column}, -5, 1) IN ('+', '-')
      THEN substr(${column}, 1, length(${column}) - 2) || ':' || substr(${column}, -2)
    ELSE ${column} END`;
}

export function isTime(column: TimeColumn): string {
  return `julianday(${readable(column)}) IS NOT NULL`;
}

/**
 * The Julian day by which a time text is ordered. Times keep the precision that the material gave: a
 * year, month or date counts from its first midnight on the user's own calendar, and so does a time
 * without a zone. Null when the text is no time.
 */
export function dayOf(column: TimeColumn): string {
  // For a text that names its zone, 'utc' changes nothing.
  return `julianday(${readable(column)}, 'utc')`;
}

// Working out the day of every event takes long. In text order an event stands at most two days from
// its place, since only time zones tell the two orders apart: so an index on the texts finds the
// events that are worth a look.

/** The events on or after one time and before another. */
export function addRange(
  conditions: Conditions,
  column: TimeColumn,
  { from, to }: { from?: string | undefined; to?: string | undefined },
): void {
  if (from) conditions.add(`${column} >= date(?, '-2 days')`, from);
  // SQLite has no date after the year 9999; "9999-13" stands behind them all.
  if (to) conditions.add(`${column} < coalesce(date(?, '+2 days'), '9999-13')`, to);
  if (from) conditions.add(`${dayOf(column)} >= julianday(?)`, from);
  if (to) conditions.add(`${dayOf(column)} < julianday(?)`, to);
}

/** Adds the condition that leaves only the newest events of a view, a few more than asked for. */
export function addNewest(
  db: SqlDatabase,
  view: EventView,
  conditions: Conditions,
  count: number,
): void {
  const { column } = view;
  const last = db
    .prepare<{ day: string }>(
      `SELECT date(${dayOf(column)}, '-2 days') AS day FROM memory_events ${eventsIn(view)}
       AND ${conditions.sql} AND ${isTime(column)} ORDER BY ${column} DESC LIMIT 1 OFFSET ?`,
    )
    .get(...conditions.parameters, count - 1);
  if (last) conditions.add(`${column} >= ?`, last.day);
}

/** The precisions that a timeline of this zoom shows, as a JSON list. */
export function precisionsAt(zoom: ZoomLevel): string {
  return JSON.stringify(TimePrecision.filter((precision) => visibleAtZoom(precision, zoom)));
}
