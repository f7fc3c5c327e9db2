import type { BoundTimelineItem, IntervalItem, TimelineItem } from "#api";
import { memoryPresentations } from "#managing";
import type { MemoryEventRecord, SqliteStoreImpl } from "#store";
import { memoryAnchors, named, nameResolver } from "../node-names.ts";
import { toTimelineItem } from "../timeline-item.ts";

export type TimelineItems = ReturnType<typeof timelineItems>;

/** Shapes the events of one answer; names and presentations are read once for all of them. */
export function timelineItems(store: SqliteStoreImpl) {
  const nameOf = nameResolver(store);
  const presentations = memoryPresentations(store);
  const plain = (event: MemoryEventRecord): TimelineItem =>
    toTimelineItem(event, nameOf, presentations.get(event.eventId));

  return {
    nameOf,
    plain,
    /** Whether the event is shown as something of its own, not in the flow of all others. */
    standsOut: (eventId: string) => presentations.has(eventId),

    bound: (event: MemoryEventRecord): BoundTimelineItem => ({
      ...plain(event),
      relatedAssets: named(memoryAnchors(event), nameOf).slice(0, 3),
    }),

    interval: (event: MemoryEventRecord): IntervalItem => ({
      ...plain(event),
      validFrom: event.validFrom!,
      validTo: event.validTo,
      ongoing: event.validTo === null,
    }),
  };
}
