/** The lower-case extension without its dot: up to 8 letters or digits at the very end, else empty. */
export function extensionOf(name: string): string {
  return /\.([a-z0-9]{1,8})$/i.exec(name.trim())?.[1]?.toLowerCase() ?? "";
}

/** The name without folders and extension. */
export function stemOf(name: string): string {
  const base = name.trim().split(/[/\\]/).at(-1) ?? "";
  const extension = extensionOf(base);
  return extension ? base.slice(0, -extension.length - 1) : base;
}

export const IMAGE_MIME_BY_EXT: Record<string, string | undefined> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
};

export const AUDIO_MIME_BY_EXT: Record<string, string | undefined> = {
  mp3: "audio/mpeg",
  m4a: "audio/mp4",
  wav: "audio/wav",
  aac: "audio/aac",
  flac: "audio/flac",
  ogg: "audio/ogg",
};

const OFFICE = "application/vnd.openxmlformats-officedocument";

const MIME_BY_EXT: Record<string, string | undefined> = {
  ...IMAGE_MIME_BY_EXT,
  ...AUDIO_MIME_BY_EXT,
  txt: "text/plain",
  log: "text/plain",
  md: "text/markdown",
  markdown: "text/markdown",
  json: "application/json",
  csv: "text/csv",
  tsv: "text/tab-separated-values",
  html: "text/html",
  htm: "text/html",
  pdf: "application/pdf",
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  srt: "application/x-subrip",
  vtt: "text/vtt",
};

/** The MIME type that a name suggests, for a file that came without one. */
export function mimeOf(name: string): string {
  return MIME_BY_EXT[extensionOf(name)] ?? "application/octet-stream";
}

/** The file that a record came in: a conversation out of an export is named by it, "#" and its own id. */
export function archiveNameOf(name: string): string {
  return name.replace(/(\.(?:zip|json))#.*$/is, "$1");
}
