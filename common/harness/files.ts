import { z } from "zod";
import { Attachment } from "./attachments.ts";
import { Count } from "./numbers.ts";

/** Uploads go here; "/<session>/<attachment>" below it gives the bytes back. */
export const ATTACHMENTS_ROUTE = "/attachments";
export const AttachmentUploadResult = z.object({ attachments: z.array(Attachment) });
export type AttachmentUploadResult = z.infer<typeof AttachmentUploadResult>;

/** "/<session>" below it reads a file of the working folder, "/<session>/tree" lists one of its folders. */
export const FILES_ROUTE = "/files";

export const FileTreeEntry = z.object({
  name: z.string(),
  kind: z.enum(["file", "dir"]),
  size: Count.nullable(),
  mtime: z.number(),
});
export type FileTreeEntry = z.infer<typeof FileTreeEntry>;

/** `path` is relative to the working folder, which itself is the empty text. */
export const FileTreeResult = z.object({ path: z.string(), entries: z.array(FileTreeEntry) });
export type FileTreeResult = z.infer<typeof FileTreeResult>;
