import { archiveNameOf, type SourceDetail } from "#api";
import { formatBytes, formatWordCount, i18n } from "#window/lib";
import { extensionOf } from "#window/ui";
import { isConversationSource } from "../labels.ts";

const OFFICE = "application/vnd.openxmlformats-officedocument";

/** The short format name of each media type, for files whose name tells none. */
const MIME_FORMAT = new Map([
  ["application/json", "json"],
  ["application/pdf", "pdf"],
  [`${OFFICE}.spreadsheetml.sheet`, "xlsx"],
  [`${OFFICE}.wordprocessingml.document`, "docx"],
  [`${OFFICE}.presentationml.presentation`, "pptx"],
  ["audio/aac", "aac"],
  ["audio/flac", "flac"],
  ["audio/m4a", "m4a"],
  ["audio/mp4", "m4a"],
  ["audio/mpeg", "mp3"],
  ["audio/ogg", "ogg"],
  ["audio/wav", "wav"],
  ["audio/x-m4a", "m4a"],
  ["audio/x-wav", "wav"],
  ["image/gif", "gif"],
  ["image/jpeg", "jpg"],
  ["image/png", "png"],
  ["image/webp", "webp"],
  ["text/csv", "csv"],
  ["text/html", "html"],
  ["text/markdown", "md"],
  ["text/plain", "txt"],
  ["text/tab-separated-values", "tsv"],
  ["text/x-markdown", "md"],
]);

/** The parts that say something, with a dot between them. */
export const dotted = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(" · ");

/** A short name such as "pdf"; empty when neither file name nor media type tells one. */
export function formatOf(name: string | null, mime: string | null): string {
  const extension = extensionOf(archiveNameOf(name ?? ""));
  if (/^[a-z\d]{1,6}$/.test(extension)) return extension;
  return MIME_FORMAT.get(mime?.split(";")[0]!.trim().toLowerCase() ?? "") ?? "";
}

type Sized = Pick<
  SourceDetail,
  "mediaType" | "ingestVia" | "sizeBytes" | "wordCount" | "originalFilename" | "mime"
>;

/** "34.6 MB · m4a"; a conversation is measured in words. */
export function sizeAndFormat(record: Sized): string {
  const [size, words] = [formatBytes(record.sizeBytes), formatWordCount(record.wordCount)];
  return isConversationSource(record)
    ? dotted(i18n.t("record:record.plainText"), words || size)
    : dotted(size || words, formatOf(record.originalFilename, record.mime));
}
