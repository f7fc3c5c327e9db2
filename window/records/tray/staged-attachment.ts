import { attachmentKind, type Attachment, type AttachmentKind } from "#harness";
import { harness } from "#window/lib";

/** A file that waits in the composer. */
export type StagedAttachment = {
  id: string;
  name: string;
  size: number;
  mime: string;
  kind: AttachmentKind;
  /** Where its picture can be seen, for images and videos. */
  previewUrl: string | null;
} & (
  | { file: File; existing: null }
  /** Given back by a stopped turn: its bytes lie with the chat already. */
  | { file: null; existing: { sessionId: string; attachment: Attachment } }
);

let staged = 0;
const nextId = () => `staged-${++staged}`;
export const hasPicture = (kind: AttachmentKind) => kind === "image" || kind === "video";

export function stageFile(file: File): StagedAttachment {
  const { name, size, type: mime } = file;
  const kind = attachmentKind(mime);
  const previewUrl = hasPicture(kind) ? URL.createObjectURL(file) : null;
  return { id: nextId(), name, size, mime, kind, previewUrl, file, existing: null };
}

export function stageExisting(sessionId: string, attachment: Attachment): StagedAttachment {
  const { name, size, mime, kind } = attachment;
  const previewUrl = hasPicture(kind) ? harness.attachmentUrl(sessionId, attachment.id) : null;
  const existing = { sessionId, attachment };
  return { id: nextId(), name, size, mime, kind, previewUrl, file: null, existing };
}

/** Revokes the preview URLs of files that leave the composer. */
export function releasePreviews(items: readonly StagedAttachment[]): void {
  for (const { file, previewUrl } of items) if (file && previewUrl) URL.revokeObjectURL(previewUrl);
}
