/** "export" is an archive of chats, as other programs write them. */
export type FileGroup = "text" | "document" | "image" | "audio" | "export";

export interface FileKind {
  extension: string;
  group: FileGroup;
  mime: string;
  /** Compressed inside: a small file may unpack to any size. */
  packed: boolean;
}

const OFFICE = "application/vnd.openxmlformats-officedocument";

const kinds = (group: FileGroup, types: Record<string, string>, { packed = false } = {}) =>
  Object.entries(types).map(([extension, mime]): FileKind => ({ extension, group, mime, packed }));

/** Every kind of file that can become a record. */
export const FILE_KINDS: readonly FileKind[] = [
  ...kinds("text", {
    txt: "text/plain",
    md: "text/markdown",
    markdown: "text/markdown",
    log: "text/plain",
    json: "application/json",
    csv: "text/csv",
    tsv: "text/tab-separated-values",
    html: "text/html",
    htm: "text/html",
    srt: "application/x-subrip",
    vtt: "text/vtt",
  }),
  ...kinds(
    "document",
    {
      pdf: "application/pdf",
      docx: `${OFFICE}.wordprocessingml.document`,
      xlsx: `${OFFICE}.spreadsheetml.sheet`,
      xlsm: "application/octet-stream",
    },
    { packed: true },
  ),
  ...kinds("image", {
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    gif: "image/gif",
    webp: "image/webp",
  }),
  ...kinds("audio", {
    mp3: "audio/mpeg",
    m4a: "audio/mp4",
    wav: "audio/wav",
    aac: "audio/aac",
    flac: "audio/flac",
    ogg: "audio/ogg",
  }),
  ...kinds("export", { zip: "application/octet-stream" }, { packed: true }),
];

/** The kind of a lower-case extension without its dot. */
export const fileKindOf = (extension: string): FileKind | undefined =>
  FILE_KINDS.find((kind) => kind.extension === extension);

/** The file that a record came in: a conversation out of an export is named by it, "#" and its own id. */
export function archiveNameOf(name: string): string {
  return name.replace(/(\.(?:zip|json))#.*$/is, "$1");
}
