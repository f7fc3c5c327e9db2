import type { AttachmentId } from "#harness";
import { attachmentAsFile, harness } from "#window/lib";
import type { StagedAttachment } from "./staged-attachment.ts";

const fileOf = async ({ file, existing }: StagedAttachment): Promise<File> =>
  file ?? attachmentAsFile(existing.sessionId, existing.attachment);

/** The files themselves, in the tray's order. */
export function stagedFiles(items: readonly StagedAttachment[]): Promise<File[]> {
  return Promise.all(items.map(fileOf));
}

/** What the chat itself holds already; an attachment of another chat is a file like any other. */
export function attachmentIdIn(
  sessionId: string | null,
  { existing }: StagedAttachment,
): AttachmentId | null {
  return existing?.sessionId === sessionId ? existing.attachment.id : null;
}

/** Hands the files to a chat, and gives their ids there in the tray's order. */
export async function stagedAttachmentIds(
  sessionId: string,
  items: readonly StagedAttachment[],
): Promise<AttachmentId[]> {
  const known = items.map((item) => attachmentIdIn(sessionId, item));
  const missing = items.filter((_, index) => known[index] === null);
  if (!missing.length) return known.filter((id) => id !== null);
  const uploaded = await harness.uploadAttachments(sessionId, await stagedFiles(missing));
  return known.map((id) => id ?? uploaded.shift()!.id);
}

async function isReadable({ file }: StagedAttachment): Promise<boolean> {
  try {
    await file?.slice(0, 1).arrayBuffer();
    return true;
  } catch {
    return false;
  }
}

/** Tells apart what can still be read; a file may have been moved or changed since it was staged. */
export async function splitReadable(
  items: readonly StagedAttachment[],
): Promise<{ readable: StagedAttachment[]; unreadable: StagedAttachment[] }> {
  const checks = await Promise.all(items.map(isReadable));
  return {
    readable: items.filter((_, index) => checks[index]),
    unreadable: items.filter((_, index) => !checks[index]),
  };
}
