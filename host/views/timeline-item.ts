/*
 * Copies the shown fields of a stored event into a timeline item, gives its participants their
 * names and reduces its source references to ids. The caller hands in the name lookup and may hand
 * in a presentation; without one the event looks like part of the general flow.
 */
import type { TimelineItem } from "#api";
import { FLOW_PRESENTATION, type Presentation } from "#managing";
import type { MemoryEventRecord } from "#store";
import { named, type NodeNames } from "./node-names.ts";

/** An event as every view of the timeline shows it. */
export function toTimelineItem(
  event: MemoryEventRecord,
  nameOf: NodeNames,
  presentation: Readonly<Presentation> = FLOW_PRESENTATION,
): TimelineItem {
  // The presentation is spread first, so the event's own field wins wherever both have the same
  // name.
  return {
    ...presentation,
    eventId: event.eventId,
    eventType: event.eventType,
    title: event.title,
    body: event.body,
    subjectKind: event.subjectKind,
    subjectId: event.subjectId,
    occurredAt: event.occurredAt,
    timePrecision: event.timePrecision,
    timeStatus: event.timeStatus,
    dueAt: event.dueAt,
    actionStatus: event.actionStatus,
    projectId: event.projectId,
    participants: named(event.participants, nameOf),
    scope: event.scope,
    sensitiveCategories: event.sensitiveCategories,
    sourceIds: event.sourceRefs.map(({ sourceId }) => sourceId).filter(Boolean),
  };
}
