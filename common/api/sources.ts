import { z } from "zod";
import { MediaType } from "#vocabulary";
import { Cursor, defineRoute, Ok, paged, queryInt } from "./route.ts";
import { SourceChunk, SourceDetail, SourceExtractStatus, SourceListItem } from "./source-items.ts";

/** The record list's filter. Text taken in through the memory tools counts as conversation. */
export const SourceKind = z.enum(["file", "image", "audio", "conversation", "api"]);
export type SourceKind = z.infer<typeof SourceKind>;

export const SourceStatusResponse = z.object({
  /** In the order of the request. */
  items: z.array(SourceExtractStatus),
  /** The ids of records that are gone. */
  missing: z.array(z.string()),
});
export type SourceStatusResponse = z.infer<typeof SourceStatusResponse>;

/** The activity counts this many of the newest records: older ones were read long ago, or nobody waits for them. */
export const ACTIVITY_RECORDS = 500;

export const SourceActivity = z.object({
  /** Queued records count as running, cancelled ones as failed. */
  counts: z.object({
    running: z.int(),
    waiting: z.int(),
    failed: z.int(),
    interrupted: z.int(),
    done: z.int(),
  }),
  /** Records that are not done, newest first; their nodes are not counted. */
  pending: z.array(SourceListItem),
  /**
   * The library's revision. It also changes when records came and were read between two polls that
   * show the same counts.
   */
  revision: z.int(),
});
export type SourceActivity = z.infer<typeof SourceActivity>;

export const PreviewSheet = z.object({ name: z.string(), rows: z.array(z.array(z.string())) });
export type PreviewSheet = z.infer<typeof PreviewSheet>;

/** An original in a form that the window can draw; "none": it reads the file itself. */
export const SourcePreview = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("sheets"), sheets: z.array(PreviewSheet) }),
  z.object({ kind: z.literal("html"), html: z.string() }),
  /** All records that came out of one archive. */
  z.object({
    kind: z.literal("segments"),
    segments: z.array(
      z.object({ sourceId: z.string(), title: z.string(), capturedAt: z.string() }),
    ),
  }),
  z.object({ kind: z.literal("none") }),
]);
export type SourcePreview = z.infer<typeof SourcePreview>;

/**
 * How far a deletion reaches beyond the records and their text: not at all, to what only they
 * support, or to everything that they support.
 */
export const DeletionMode = z.enum(["source_only", "exclusive", "cascade"]);
export type DeletionMode = z.infer<typeof DeletionMode>;

const NamedNodes = z.array(z.object({ nodeId: z.string(), name: z.string() }));
const TitledEvents = z.array(z.object({ eventId: z.string(), title: z.string() }));

/** What deleting some records touches: "exclusive" is supported by them alone. */
export const DeletionImpact = z.object({
  sources: z.int(),
  chunks: z.int(),
  exclusiveAssets: NamedNodes,
  sharedAssets: NamedNodes,
  edges: z.int(),
  events: z.int(),
  exclusiveEvents: TitledEvents.default([]),
  sharedEvents: TitledEvents.default([]),
});
export type DeletionImpact = z.infer<typeof DeletionImpact>;

/** What clearing the whole memory removed. */
export const WipeResult = z.object({
  sources: z.int(),
  chunks: z.int(),
  nodes: z.int(),
  edges: z.int(),
  events: z.int(),
  dictionary: z.int(),
  blobs: z.int(),
});
export type WipeResult = z.infer<typeof WipeResult>;

const SourceIds = z.array(z.string()).min(1);

export const sourceRoutes = {
  list: defineRoute({
    method: "GET",
    path: "/api/sources",
    query: Cursor.extend({
      mediaType: z.enum(MediaType).optional(),
      kind: SourceKind.optional(),
      tag: z.string().optional(),
      q: z.string().optional(),
    }),
    /** Partial when the time was over before all texts were looked through. */
    response: paged(SourceListItem).extend({ isPartial: z.boolean().optional() }),
  }),
  activity: defineRoute({
    method: "GET",
    path: "/api/sources/activity",
    query: z.object({ limit: queryInt(1, 200).default(60) }),
    response: SourceActivity,
  }),
  status: defineRoute({
    method: "POST",
    path: "/api/sources/status",
    body: z.object({ sourceIds: z.array(z.string().min(1)).min(1).max(100) }),
    response: SourceStatusResponse,
  }),
  detail: defineRoute({
    method: "GET",
    path: "/api/sources/:sourceId",
    query: z.object({ bodyLimit: queryInt(0, 30).default(30) }),
    response: SourceDetail,
  }),
  /** Pages forward: `after` is the `nextCursor` of the page before; `chunkId` asks for one chunk. */
  body: defineRoute({
    method: "GET",
    path: "/api/sources/:sourceId/body",
    query: z.object({
      limit: queryInt(1, 200).default(50),
      after: z.coerce.number<number>().int().optional(),
      chunkId: z.string().min(1).optional(),
    }),
    response: paged(SourceChunk),
  }),
  /** `tags` replace all of the record's tags. */
  rename: defineRoute({
    method: "PATCH",
    path: "/api/sources/:sourceId",
    body: z.object({ title: z.string().min(1).optional(), tags: z.array(z.string()).optional() }),
    response: Ok,
  }),
  /** Answers with the file's bytes. */
  download: defineRoute({
    method: "GET",
    path: "/api/sources/:sourceId/original",
    query: z.object({
      variant: z.enum(["original", "thumb"]).default("original"),
      disposition: z.enum(["attachment", "inline"]).default("attachment"),
    }),
    response: z.unknown(),
  }),
  preview: defineRoute({
    method: "GET",
    path: "/api/sources/:sourceId/preview",
    response: SourcePreview,
  }),
  /** Takes multipart form data: the first part that is a file. */
  previewUpload: defineRoute({ method: "POST", path: "/api/preview", response: SourcePreview }),
  previewDeletion: defineRoute({
    method: "POST",
    path: "/api/sources/preview-deletion",
    body: z.object({ sourceIds: SourceIds }),
    response: DeletionImpact,
  }),
  delete: defineRoute({
    method: "POST",
    path: "/api/sources/delete",
    body: z.object({
      sourceIds: SourceIds,
      mode: DeletionMode,
      /** The number of ids; asked for from ten records on. */
      confirmCount: z.int().optional(),
    }),
    response: DeletionImpact.extend({
      /** The records are gone; tidying up after them failed. */
      cleanupWarnings: z
        .array(z.enum(["blob_cleanup_pending", "disk_compaction_pending"]))
        .default([]),
    }),
  }),
  wipeAll: defineRoute({
    method: "POST",
    path: "/api/sources/wipe-all",
    body: z.object({ confirm: z.literal("清除") }),
    response: WipeResult,
  }),
  redact: defineRoute({
    method: "POST",
    path: "/api/sources/:sourceId/redact",
    body: z.object({ chunkId: z.string(), start: z.int().min(0), end: z.int().min(1) }),
    response: Ok,
  }),
};
