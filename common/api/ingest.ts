import { z } from "zod";
import { DocFormat, IngestVia, MediaType } from "#vocabulary";
import { CleanEngine } from "./clean-engine.ts";
import { defineRoute, Ok } from "./route.ts";

/** Bounds of one request that takes texts in; files come by upload, which has no such bounds. */
export const UPLOAD_LIMITS = { maxFiles: 10, maxCharsPerFile: 40_000, maxCharsTotal: 120_000 };

/** What may come as text; recordings and images go through the upload. */
export const INGEST_TEXT_MEDIA = ["document", "conversation"] as const;

/** How long an upload waits for its commit or discard. */
export const UPLOAD_PENDING_TTL_MS = 600_000;

export const IngestItem = z.object({
  /** Any kind passes here, so that one recording doesn't refuse the texts beside it. */
  mediaType: z.enum(MediaType),
  ingestVia: z.enum(IngestVia),
  filename: z.string().optional(),
  content: z.string().optional(),
  /** Addresses aren't read: an item that has one is rejected with a reason. */
  uri: z.string().optional(),
  mime: z.string().optional(),
});
export type IngestItem = z.infer<typeof IngestItem>;

/** File names repeat within an upload: match answers to files by `fileIndex` where there is one. */
export const IngestSourceRef = z.object({
  sourceId: z.string(),
  title: z.string(),
  filename: z.string().optional(),
  fileIndex: z.int().optional(),
});
export type IngestSourceRef = z.infer<typeof IngestSourceRef>;

const Rejected = z.object({ filename: z.string(), reason: z.string() });

/** The answer of every route that queues records; a job without records is done at once. */
export const IngestResponse = z.object({
  jobId: z.string(),
  accepted: z.array(IngestSourceRef),
  /** Records that hold this content already; no model runs for them. */
  duplicates: z.array(IngestSourceRef),
  rejected: z.array(Rejected),
});
export type IngestResponse = z.infer<typeof IngestResponse>;

export const IngestProgress = z.object({
  jobId: z.string(),
  stage: z.enum([
    "received",
    "transcribing",
    "cleaning",
    "extracting",
    "committing",
    "done",
    "failed",
  ]),
  /** One line in the reader's language. */
  statusText: z.string(),
  /** Null until the job has ended. */
  result: z
    .object({
      knowledge: z.int(),
      cognition: z.int(),
      entity: z.int(),
      memories: z.int(),
      dictionaryPending: z.int(),
    })
    .nullable()
    .default(null),
  errorMessage: z.string().nullable().default(null),
  connection: z.enum(["online", "waiting_network"]).default("online"),
});
export type IngestProgress = z.infer<typeof IngestProgress>;

export const SessionTurn = z.object({
  id: z.string(),
  /** Milliseconds since the epoch. */
  ts: z.number(),
  role: z.enum(["user", "assistant"]),
  text: z.string(),
});
export type SessionTurn = z.infer<typeof SessionTurn>;

export const SessionIngestRequest = z.object({
  sessionId: z.string().min(1),
  title: z.string(),
  /** Milliseconds since the epoch. */
  startedAt: z.number().nullable().default(null),
  /** The whole conversation: the server takes what is new. */
  turns: z.array(SessionTurn),
  engine: CleanEngine.optional(),
});
export type SessionIngestRequest = z.infer<typeof SessionIngestRequest>;

export const SessionIngestResponse = IngestResponse.extend({
  sourceId: z.string().nullable(),
  /** 0 with a record accepted: an earlier, unfinished part was queued again. */
  newTurns: z.int(),
});
export type SessionIngestResponse = z.infer<typeof SessionIngestResponse>;

export const UploadItem = z.object({
  title: z.string(),
  mediaType: z.enum(["image", "audio", "document"]),
  docFormat: z.enum(DocFormat).nullable(),
  /** How many new records the file will make. */
  segments: z.int(),
  sizeBytes: z.int(),
});
export type UploadItem = z.infer<typeof UploadItem>;

/** What an upload would bring, for the user to decide on. */
export const UploadResponse = z.object({
  uploadId: z.string(),
  items: z.array(UploadItem),
  duplicates: z.array(z.object({ sourceId: z.string(), title: z.string() })),
  rejected: z.array(Rejected),
  totalSegments: z.int(),
  /** An estimate of the model calls that reading the new records takes. */
  totalCalls: z.int(),
});
export type UploadResponse = z.infer<typeof UploadResponse>;

export const ingestRoutes = {
  ingest: defineRoute({
    method: "POST",
    path: "/api/ingest",
    beginsWork: true,
    body: z.object({
      items: z.array(IngestItem).min(1).max(UPLOAD_LIMITS.maxFiles),
      engine: CleanEngine.optional(),
    }),
    response: IngestResponse,
  }),
  ingestProgress: defineRoute({
    method: "GET",
    path: "/api/ingest/:jobId",
    response: IngestProgress,
  }),
  /** Takes multipart form data: every part that is a file, whatever its name. */
  upload: defineRoute({
    method: "POST",
    path: "/api/upload",
    beginsWork: true,
    response: UploadResponse,
  }),
  commit: defineRoute({
    method: "POST",
    path: "/api/upload/:uploadId/commit",
    body: z.object({ engine: CleanEngine.optional() }),
    response: IngestResponse,
  }),
  discard: defineRoute({ method: "DELETE", path: "/api/upload/:uploadId", response: Ok }),
  retry: defineRoute({
    method: "POST",
    path: "/api/sources/:sourceId/retry",
    beginsWork: true,
    response: IngestResponse,
  }),
  retryMany: defineRoute({
    method: "POST",
    path: "/api/sources/retry",
    beginsWork: true,
    body: z.object({ sourceIds: z.array(z.string()).min(1) }),
    response: IngestResponse,
  }),
  /** Reads every record that waits for a model. */
  resume: defineRoute({
    method: "POST",
    path: "/api/sources/resume",
    beginsWork: true,
    response: IngestResponse,
  }),
  session: defineRoute({
    method: "POST",
    path: "/api/ingest/session",
    beginsWork: true,
    body: SessionIngestRequest,
    response: SessionIngestResponse,
  }),
};
