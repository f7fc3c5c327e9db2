export type TimeColumn = "occurred_at" | "valid_from" | "valid_to" | "captured_at" | "due_at";

/** One way in which the user's own events are shown, along one of their times. */
export type EventView = { index: string; column: TimeColumn; condition: string };

/** What makes an event the user's own. */
export const SHOWN =
  "subject_kind = 'self' AND lifecycle_status = 'active' AND visibility <> 'hidden'";

/** An event stands in one of these views at most: at a settled time, without one, or as a stretch of time. */
export const eventViews = {
  bound: {
    index: "memory_events_bound_idx",
    column: "occurred_at",
    condition: `${SHOWN} AND time_status = 'bound' AND valid_from IS NULL`,
  },
  floating: {
    index: "memory_events_floating_idx",
    column: "captured_at",
    condition: `${SHOWN} AND time_status IN ('unknown', 'candidate') AND valid_from IS NULL`,
  },
  interval: {
    index: "memory_events_interval_idx",
    column: "valid_from",
    condition: `${SHOWN} AND valid_from IS NOT NULL`,
  },
} as const satisfies Record<string, EventView>;

export const eventViewIndexes = Object.values(eventViews)
  .map(
    ({ index, column, condition }) =>
      `CREATE INDEX IF NOT EXISTS ${index} ON memory_events (${column} DESC, time_precision) WHERE ${condition};`,
  )
  .join("\n");

/** Reads a view along its index, which the planner would not choose by itself; follows the table's name. */
export function eventsIn({ index, condition }: EventView): string {
  return `INDEXED BY ${index} WHERE ${condition}`;
}
