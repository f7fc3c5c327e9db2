/*
 * Groups light outlines of the events in a range into calendar periods, ranks the ids within each,
 * and loads full records only for the few that a period shows. The counts are taken before that
 * cut, so they don't depend on `per`. Memories without a sure time stand beside the periods in
 * clusters of their own.
 */
import type { CheckedQuery, TimelineBucketsResponse, timelineRoutes } from "#api";
import type { EventOutline, SqliteStoreImpl } from "#store";
import { compareTexts } from "#text";
import { bucketKey, type EvidenceLevel, type Granularity } from "#vocabulary";
import { groupFloating } from "./floating.ts";
import { timelineItems } from "./items.ts";

/** The axis in calendar periods: each counts all its memories and shows the most important few. */
export function timelineBuckets(
  store: SqliteStoreImpl,
  { zoom, from, to, per, floatingPer }: CheckedQuery<typeof timelineRoutes.buckets>,
): TimelineBucketsResponse {
  const items = timelineItems(store);
  const outline = store.memory.timelineOutline({ zoom, after: from, before: to });
  // Minute and hour are too fine for periods, so both are grouped by day.
  const periods = bucketize(outline, zoom === "minute" || zoom === "hour" ? "day" : zoom);
  const buckets = periods.map(({ key, eventIds }) => {
    const standingOut = eventIds.filter(items.standsOut);
    const flow = eventIds.filter((eventId) => !items.standsOut(eventId));
    // Events that stand out take the places first and the flow fills the rest, each in order of
    // rank. With `per` 3 and two standing out, one event of the flow follows.
    const chosen = [...standingOut.slice(0, per), ...flow.slice(0, per)].slice(0, per);
    return {
      key,
      count: eventIds.length,
      flowCount: flow.length,
      nodeCount: standingOut.length,
      items: chosen.map((eventId) => items.bound(store.memory.get(eventId)!)),
    };
  });
  // The clusters are built from at most 1000 events, while `floatingCount` is the store's own
  // total, so the clusters can add up to less. `total` counts only events that landed in a period.
  return {
    zoom,
    buckets,
    floating: groupFloating(store.memory.floating({ limit: 1000 }), items, floatingPer),
    floatingCount: store.memory.listPage({ mode: "floating", limit: 1 }).total,
    earliest: store.memory.earliestOccurredAt(),
    total: buckets.reduce((sum, { count }) => sum + count, 0),
  };
}

/** The periods in order, each with its events by rank. An event whose time can't be read is in none. */
function bucketize(events: EventOutline[], granularity: Granularity) {
  const periods = Map.groupBy(events, ({ occurredAt }) => bucketKey(occurredAt, granularity));
  periods.delete("");
  return [...periods.keys()]
    .toSorted()
    .map((key) => ({ key, eventIds: idsByRank(periods.get(key)!) }));
}

/**
 * Higher importance comes first, then the later time, then the smaller id. The id settles ties, so
 * equal events keep their order from one answer to the next.
 */
function idsByRank(events: EventOutline[]): string[] {
  return events
    .map((event) => ({
      id: event.eventId,
      time: event.occurredAt,
      importance: importanceOf(event),
    }))
    .toSorted(
      (a, b) =>
        b.importance - a.importance || compareTexts(b.time, a.time) || compareTexts(a.id, b.id),
    )
    .map(({ id }) => id);
}

const EVIDENCE_SCORE: Record<EvidenceLevel, number> = { direct: 3, inferred: 1, ambiguous: 0 };

/**
 * A confirmed decision with direct evidence, two participants and one source scores 10 + 6 + 2 + 1
 * + 1 = 20. The caps hold participants and sources to 7 points together, less than the 10 of a
 * confirmation.
 */
function importanceOf(event: EventOutline): number {
  const { verificationStatus, evidenceLevel, participantCount, sourceCount, eventType } = event;
  return (
    (verificationStatus === "user_confirmed" ? 10 : 0) -
    (verificationStatus === "disputed" ? 2 : 0) +
    2 * EVIDENCE_SCORE[evidenceLevel] +
    Math.min(participantCount, 4) +
    Math.min(sourceCount, 3) +
    (eventType === "decision" || eventType === "action" ? 1 : 0)
  );
}
