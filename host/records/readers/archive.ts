import { messages } from "#language";
import { type UnzipFileInfo, unzipSync } from "fflate";
import { pipelineMessages } from "../messages.ts";
import { UploadRefusal } from "../files/refusal.ts";

const MB = 2 ** 20;
const MAX_ENTRY = 500 * MB;
const MAX_TOTAL = 1024 * MB;

/**
 * The wanted entries of a ZIP archive by name, unpacked in memory only. What the archive declares
 * to be too large is refused before anything is unpacked, and no entry grows beyond its declared size.
 */
export function readEntries(
  archive: Uint8Array,
  wanted: (name: string) => boolean,
): Record<string, Uint8Array | undefined> {
  const entries = listEntries(archive).filter((entry) => wanted(entry.name));
  const sizes = entries.map((entry) => entry.originalSize);
  const total = sizes.reduce((sum, size) => sum + size, 0);
  if (total > MAX_TOTAL || sizes.some((size) => size > MAX_ENTRY)) {
    throw new UploadRefusal(messages(pipelineMessages).contentTooLarge);
  }
  return unzipSync(archive, { filter: (entry) => wanted(entry.name) });
}

/** The directory of a ZIP archive; nothing is unpacked. */
export function listEntries(archive: Uint8Array): UnzipFileInfo[] {
  const entries: UnzipFileInfo[] = [];
  const list = (entry: UnzipFileInfo) => {
    entries.push(entry);
    return false;
  };
  try {
    unzipSync(archive, { filter: list });
  } catch {
    throw new UploadRefusal(messages(pipelineMessages).archiveBroken);
  }
  return entries;
}

export function entryText(bytes: Uint8Array | undefined): string | undefined {
  return bytes && new TextDecoder().decode(bytes);
}
