import type { CleanEngine, IngestSourceRef } from "#api";
import { attachmentKind, type AttachmentId, type IngestAttachment } from "#harness";
import { i18n, type IngestOutcome } from "#window/lib";

/** Where files came from; each list has one entry for each file, in their order. */
export interface FileOrigins {
  /** The chat's attachments that they are. */
  attachmentIds?: readonly (AttachmentId | null)[];
  /** Their places in the chat's working folder, for files that an agent wrote. */
  outputPaths?: readonly (string | null)[];
}

/** The title of a card; it stays in the language of the moment. */
export function ingestTitle(files: readonly File[], isSaving = false): string {
  const [first, second] = files;
  const one = isSaving ? "upload:upload.saveOne" : "upload:upload.uploadedOne";
  const many = isSaving ? "upload:upload.saveMany" : "upload:upload.uploadedMany";
  return first && !second
    ? i18n.t(one, { name: first.name })
    : i18n.t(many, { count: files.length });
}

/** Each file with the records that it became. */
export function ingestAttachments(
  files: readonly File[],
  records: readonly IngestSourceRef[],
  { attachmentIds = [], outputPaths = [] }: FileOrigins,
): IngestAttachment[] {
  return files.map(({ name, type: mime, size }, index) => ({
    attachmentId: attachmentIds[index] ?? null,
    name,
    mime,
    size,
    kind: attachmentKind(mime),
    // Two files of an upload may have one name, so they are told apart by their index.
    sourceIds: records
      .filter(({ fileIndex, filename }) =>
        fileIndex === undefined ? filename === name : fileIndex === index,
      )
      .map(({ sourceId }) => sourceId),
    path: outputPaths[index] ?? null,
  }));
}

/** The part of an upload's outcome that concerns some of its files. */
export function outcomeOf(
  files: readonly IngestAttachment[],
  outcome: IngestOutcome,
): IngestOutcome {
  const ids = new Set(files.flatMap(({ sourceIds }) => sourceIds));
  const accepted = outcome.accepted.filter(({ sourceId }) => ids.has(sourceId));
  // The same file may lie in two chats: it is one record, and one row of each card.
  for (const { sourceId } of accepted) ids.delete(sourceId);
  const duplicates = outcome.duplicates.filter(({ sourceId }) => ids.delete(sourceId));
  const rejected = outcome.rejected.filter(({ filename }) =>
    files.some(({ name }) => name === filename),
  );
  return { jobId: outcome.jobId, accepted, duplicates, rejected };
}

/** One line about all files that were refused. */
export function rejectedLine([first, ...others]: IngestOutcome["rejected"]): string {
  if (!first) return "";
  const more = others.length && i18n.t("upload:upload.moreUnprocessed", { count: others.length });
  return `${first.filename}: ${first.reason}${more || ""}`;
}

/** Without a model of its own choice, the engine needs a default model. */
export function followsDefaultModel(engine: CleanEngine | null): boolean {
  return engine === null || (engine.provider === "kestrilon" && engine.model === null);
}
