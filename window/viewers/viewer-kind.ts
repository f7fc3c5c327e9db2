import type { SourceDetail } from "#api";
import { extensionOf, fileFamilyOf } from "#window/ui";

/** The two "body" kinds show a record's stored text instead of a file. */
export type ViewerKind =
  | "image"
  | "media"
  | "pdf"
  | "docx"
  | "table"
  | "json"
  | "markdown"
  | "text"
  | "conversation"
  | "body-markdown"
  | "body-text"
  | "unsupported";

const BY_EXTENSION = new Map<string, ViewerKind>([
  ["pdf", "pdf"],
  ["docx", "docx"],
  ["xlsx", "table"],
  ["xlsm", "table"],
  ["csv", "table"],
  ["tsv", "table"],
  ["json", "json"],
  ["md", "markdown"],
  ["markdown", "markdown"],
]);
const TEXT_FAMILIES = new Set(["text", "code", "web"]);
/** The channels by which programs, not people, hand in a text. */
const API_VIA = new Set(["api", "mcp", "pull"]);

export const isWebPage = (name: string): boolean => /^html?$/.test(extensionOf(name));

export function isAudioFile(name: string, mime: string | null): boolean {
  const type = mime?.trim().toLowerCase() ?? "";
  return (
    !type.startsWith("video/") && (type.startsWith("audio/") || fileFamilyOf(name) === "audio")
  );
}

/** `kind` is that of an attachment. */
export function viewerForFile(name: string, mime: string | null, kind?: string): ViewerKind {
  const family = fileFamilyOf(name, kind);
  if (family === "image") return "image";
  if (family === "audio" || family === "video" || isAudioFile(name, mime)) return "media";
  const isText = TEXT_FAMILIES.has(family) || mime?.startsWith("text/");
  return BY_EXTENSION.get(extensionOf(name)) ?? (isText ? "text" : "unsupported");
}

type Kinds = "mediaType" | "docFormat" | "hasOriginal" | "ingestVia" | "originalFilename" | "mime";

export function viewerForSource(record: Pick<SourceDetail, Kinds>): ViewerKind {
  const { mediaType, docFormat } = record;
  if (mediaType === "image") return "image";
  if (mediaType === "audio") return "media";
  if (docFormat === "conversation_md") return "conversation";
  if (!record.hasOriginal)
    return docFormat === "markdown" || API_VIA.has(record.ingestVia)
      ? "body-markdown"
      : "body-text";
  const name = record.originalFilename ?? "";
  return isWebPage(name) ? "body-text" : viewerForFile(name, record.mime);
}
