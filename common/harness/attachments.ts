import { z } from "zod";
import { AttachmentId } from "./ids.ts";
import { Count } from "./numbers.ts";

export const AttachmentKind = z.enum(["file", "image", "audio", "video"]);
export type AttachmentKind = z.infer<typeof AttachmentKind>;

/** The kind by which an attachment is rendered and handed to a model. */
export function attachmentKind(mime: string): AttachmentKind {
  const family = mime.split("/", 1)[0];
  return mime.includes("/") && (family === "image" || family === "audio" || family === "video")
    ? family
    : "file";
}

/** A file sent with a message for the agent to consult; it never enters the memory library by itself. */
export const Attachment = z.object({
  id: AttachmentId,
  name: z.string(),
  mime: z.string(),
  size: Count,
  kind: AttachmentKind,
});
export type Attachment = z.infer<typeof Attachment>;
