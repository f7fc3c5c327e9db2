import { z } from "zod";
import {
  ActionStatus,
  LifecycleStatus,
  MemoryEventType,
  Scope,
  SensitiveCategory,
  SubjectKind,
  TimePrecision,
  TimeStatus,
  VerificationStatus,
  ZoomLevel,
} from "#vocabulary";
import { ClaimItem, EvidenceItem } from "./claims.ts";
import { defineRoute, queryInt } from "./route.ts";

const Count = z.int().min(0);
const NamedNode = z.object({ nodeId: z.string(), name: z.string() });

export const TimelineItem = z.object({
  eventId: z.string(),
  /** "node": at least one signal says that the memory counts. */
  presentation: z.enum(["flow", "node"]).default("flow"),
  valueSignals: z.array(z.enum(["cited", "linked", "marked", "used"])).default([]),
  eventType: z.enum(MemoryEventType),
  title: z.string(),
  body: z.string(),
  /** Whom the event is about. */
  subjectKind: z.enum(SubjectKind).default("unknown"),
  subjectId: z.string().nullable().default(null),
  /** No finer than `timePrecision` says. */
  occurredAt: z.string().nullable(),
  timePrecision: z.enum(TimePrecision),
  timeStatus: z.enum(TimeStatus),
  dueAt: z.string().nullable(),
  actionStatus: z.enum(ActionStatus).nullable(),
  projectId: z.string().nullable(),
  participants: z.array(NamedNode),
  scope: Scope,
  sensitiveCategories: z.array(z.enum(SensitiveCategory)),
  sourceIds: z.array(z.string()),
});
export type TimelineItem = z.infer<typeof TimelineItem>;

export const BoundTimelineItem = TimelineItem.extend({
  /** Named nodes that the event hangs on, three at most. */
  relatedAssets: z.array(NamedNode),
});
export type BoundTimelineItem = z.infer<typeof BoundTimelineItem>;

export const IntervalItem = TimelineItem.extend({
  validFrom: z.string(),
  validTo: z.string().nullable(),
  /** It has no end yet. */
  ongoing: z.boolean(),
});
export type IntervalItem = z.infer<typeof IntervalItem>;

/** Memories without a sure time. The same memories always make the same groups. */
export const FloatingCluster = z.object({
  groupKey: z.string(),
  groupKind: z.enum(["project", "person", "topic", "time_window"]),
  label: z.string(),
  /** Of all its memories; `items` may be the first few. */
  count: z.int(),
  items: z.array(TimelineItem),
});
export type FloatingCluster = z.infer<typeof FloatingCluster>;

export const TimelineResponse = z.object({
  zoom: z.enum(ZoomLevel),
  from: z.string(),
  to: z.string(),
  bound: z.array(BoundTimelineItem),
  intervals: z.array(IntervalItem),
  floating: z.array(FloatingCluster),
  /** Of the whole library; null when no memory has a time. */
  earliest: z.string().nullable(),
});
export type TimelineResponse = z.infer<typeof TimelineResponse>;

export const TimelineDetail = TimelineItem.extend({
  validFrom: z.string().nullable().optional(),
  validTo: z.string().nullable().optional(),
  assertedBy: z.string(),
  assertedName: z.string().nullable(),
  stance: z.string(),
  evidenceLevel: z.string(),
  verificationStatus: z.enum(VerificationStatus).default("unverified"),
  lifecycleStatus: z.enum(LifecycleStatus).default("active"),
  candidateReason: z.string().nullable().default(null),
  provisional: z.boolean().default(false),
  callPolicy: z.string().default("normal"),
  revision: z.int().default(0),
  claims: z.array(ClaimItem).default([]),
  evidence: z.array(EvidenceItem),
  supersedesId: z.string().nullable(),
  /** Knowledge and cognition whose claims refer to this event. */
  derivedAssets: z
    .array(NamedNode.extend({ assetClass: z.string(), kind: z.string() }))
    .default([]),
});
export type TimelineDetail = z.infer<typeof TimelineDetail>;

export const TimelineBucket = z.object({
  /** In the local calendar: 2026, 2026-03, 2026-03-02 (a day, or the month's second week). */
  key: z.string(),
  count: Count,
  flowCount: Count.default(0),
  nodeCount: Count.default(0),
  /** The most important few. */
  items: z.array(BoundTimelineItem),
});
export type TimelineBucket = z.infer<typeof TimelineBucket>;

export const TimelineBucketsResponse = z.object({
  zoom: z.enum(ZoomLevel),
  /** Ascending by key. */
  buckets: z.array(TimelineBucket),
  floating: z.array(FloatingCluster),
  floatingCount: Count,
  earliest: z.string().nullable(),
  total: Count,
});
export type TimelineBucketsResponse = z.infer<typeof TimelineBucketsResponse>;

const zoom = z.enum(ZoomLevel).default("month");
const moment = z.iso.datetime({ offset: true }).optional();
/** Belongs to the query whose answer brought it. */
const cursor = z.string().max(2048).optional();

const page = { total: Count, nextCursor: z.string().nullable() };

export const timelineRoutes = {
  intervals: defineRoute({
    method: "GET",
    path: "/api/timeline/intervals",
    query: z.object({ from: moment, to: moment, limit: queryInt(1, 500).default(100), cursor }),
    response: z.object({
      items: z.array(IntervalItem),
      ...page,
      earliest: z.string().nullable(),
      latest: z.string().nullable(),
      ongoingCount: Count,
    }),
  }),
  list: defineRoute({
    method: "GET",
    path: "/api/timeline/list",
    query: z.object({
      mode: z.enum(["bound", "floating"]),
      zoom,
      from: moment,
      to: moment,
      limit: queryInt(1, 500).default(500),
      cursor,
    }),
    response: z.object({ items: z.array(BoundTimelineItem), ...page }),
  }),
  read: defineRoute({
    method: "GET",
    path: "/api/timeline",
    query: z.object({
      zoom,
      from: z.string().optional(),
      to: z.string().optional(),
      eventType: z.enum(MemoryEventType).optional(),
      projectId: z.string().optional(),
      limit: queryInt(1, 500).default(200),
    }),
    response: TimelineResponse,
  }),
  buckets: defineRoute({
    method: "GET",
    path: "/api/timeline/buckets",
    query: z.object({
      zoom,
      from: z.string().optional(),
      to: z.string().optional(),
      /** How many memories each period and each floating group shows. */
      per: queryInt(1, 50).default(12),
      floatingPer: queryInt(1, 50).default(8),
    }),
    response: TimelineBucketsResponse,
  }),
  detail: defineRoute({
    method: "GET",
    path: "/api/timeline/:eventId",
    response: TimelineDetail,
  }),
};
