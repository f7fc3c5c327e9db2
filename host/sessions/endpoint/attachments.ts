import { stat } from "node:fs/promises";
import type { AttachmentUploadResult, SessionId } from "#harness";
import { messages } from "#language";
import { fileAnswer } from "#requests";
import type { AttachmentStore } from "../attachments/attachment-store.ts";
import { httpText, Refusal } from "./answers.ts";

/** Stores every file of a form, whatever its field. */
export async function storeUploads(
  store: AttachmentStore,
  sessionId: SessionId,
  request: Request,
): Promise<AttachmentUploadResult> {
  const form = await request.formData().catch(() => {
    throw new Refusal(400, messages(httpText).badMultipart);
  });
  const files = [...form.values()].filter((value) => value instanceof File);
  if (files.length === 0) throw new Refusal(400, messages(httpText).noFiles);
  const attachments = [];
  for (const file of files) {
    const { name, type: mime } = file;
    attachments.push(await store.put(sessionId, { name, mime, bytes: await file.bytes() }));
  }
  return { attachments };
}

export async function readAttachment(
  store: AttachmentStore,
  sessionId: SessionId,
  attachmentId: string,
  range: string | null,
): Promise<Response> {
  const attachment = await store.get(sessionId, attachmentId);
  if (!attachment) throw new Refusal(404, "attachment_not_found");
  const path = store.path(sessionId, attachment);
  const found = await stat(path).catch(() => null);
  if (!found?.isFile()) throw new Refusal(404, "attachment_file_missing");
  const { name, mime: type } = attachment;
  const cacheControl = "private, max-age=3600";
  return fileAnswer(path, { name, type, size: found.size, cacheControl, range });
}
