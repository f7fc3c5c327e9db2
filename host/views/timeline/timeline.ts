/*
 * Answers for a whole range or for a single event, reading the store afresh each time. The range
 * shapes its three lists with one `timelineItems`, so names and presentations are read once. The
 * detail starts from the same plain item and adds the claims, evidence and assets of the card.
 */
import type { CheckedQuery, TimelineDetail, TimelineResponse, timelineRoutes } from "#api";
import { nowIso, type SqliteStoreImpl } from "#store";
import { claimsAndEvidence } from "../claims.ts";
import { derivedAssets } from "../graph/associations.ts";
import { groupFloating } from "./floating.ts";
import { timelineItems } from "./items.ts";

/** Everything of one range at once: the axis, what lasted, and what has no sure time. */
export function readTimeline(
  store: SqliteStoreImpl,
  { from, to, ...query }: CheckedQuery<typeof timelineRoutes.read>,
): TimelineResponse {
  const items = timelineItems(store);
  const bound = store.memory.timeline({ ...query, after: from, before: to });
  // An open end is taken from the events found, the last for `from` and the first for `to`, which
  // relies on the store listing the newest first. With no events both ends are the present. The
  // clusters get no limit of their own, so each shows all its events among those read.
  return {
    zoom: query.zoom,
    from: from ?? bound.at(-1)?.occurredAt ?? nowIso(),
    to: to ?? bound[0]?.occurredAt ?? nowIso(),
    bound: bound.map(items.bound),
    intervals: store.memory.intervals({ from, to }).map(items.interval),
    floating: groupFloating(store.memory.floating({ limit: query.limit }), items),
    earliest: store.memory.earliestOccurredAt(),
  };
}

/** The card of one event, whoever's it is. Null when it is gone or hidden. */
export function eventDetail(store: SqliteStoreImpl, eventId: string): TimelineDetail | null {
  const event = store.memory.get(eventId);
  // A hidden event gives the same null as a missing one, so the caller can't tell the two apart.
  if (!event || event.visibility === "hidden") return null;
  return {
    ...timelineItems(store).plain(event),
    validFrom: event.validFrom,
    validTo: event.validTo,
    assertedBy: event.assertedBy,
    assertedName: event.assertedName,
    stance: event.stance,
    evidenceLevel: event.evidenceLevel,
    verificationStatus: event.verificationStatus,
    lifecycleStatus: event.lifecycleStatus,
    candidateReason: event.candidateReason,
    provisional: event.provisional,
    callPolicy: event.callPolicy,
    revision: event.revision,
    ...claimsAndEvidence(store, "event", eventId),
    supersedesId: event.supersedesId,
    derivedAssets: derivedAssets(store, eventId),
  };
}
