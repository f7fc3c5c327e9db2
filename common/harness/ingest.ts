import { z } from "zod";
import { AttachmentKind } from "./attachments.ts";
import { AttachmentId } from "./ids.ts";
import { Count } from "./numbers.ts";

/** What was taken into memory: uploaded files, or the session's own conversation. */
export const IngestOrigin = z.enum(["upload", "session"]);
export type IngestOrigin = z.infer<typeof IngestOrigin>;

/** A memory record that an ingest created, or that already held the same content. */
export const IngestSourceRef = z.object({ sourceId: z.string(), title: z.string() });
export type IngestSourceRef = z.infer<typeof IngestSourceRef>;

/** A file that the ingest refused. */
export const IngestRejectedRef = z.object({ filename: z.string(), reason: z.string() });
export type IngestRejectedRef = z.infer<typeof IngestRejectedRef>;

/** One file on an ingest card; it counts as saved to memory when `sourceIds` is not empty. */
export const IngestAttachment = z.object({
  /** The reference attachment it came from; null for a file uploaded straight into memory. */
  attachmentId: AttachmentId.nullable(),
  name: z.string(),
  mime: z.string(),
  size: Count,
  kind: AttachmentKind,
  sourceIds: z.array(z.string()),
  /** For a file made by the agent: its path relative to the session's working folder. */
  path: z.string().nullable().default(null),
});
export type IngestAttachment = z.infer<typeof IngestAttachment>;
