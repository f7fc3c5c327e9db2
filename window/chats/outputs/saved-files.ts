import type { TranscriptItem } from "#harness";

/** The records that were made of a chat's files, by the files' keys. */
export type SavedIndex = ReadonlyMap<string, string[]>;

/** A chat's cleanup cards are the only account of what was saved from it. */
function indexSaved(items: readonly TranscriptItem[], by: "path" | "attachmentId"): SavedIndex {
  const index = new Map<string, string[]>();
  for (const file of items.flatMap((item) => (item.kind === "ingest" ? item.attachments : []))) {
    const key = file[by];
    // A file saved twice without a change is one record.
    if (key) index.set(key, [...new Set([...(index.get(key) ?? []), ...file.sourceIds])]);
  }
  return index;
}

export const indexSavedOutputs = (items: readonly TranscriptItem[]) => indexSaved(items, "path");

export const indexSavedAttachments = (items: readonly TranscriptItem[]) =>
  indexSaved(items, "attachmentId");
