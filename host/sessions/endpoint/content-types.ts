const TYPES = {
  "text/markdown; charset=utf-8": "md markdown",
  "text/plain; charset=utf-8":
    "txt log yaml yml toml ini ts tsx jsx py rb go rs java kt swift c h cpp sh zsh sql",
  "application/json; charset=utf-8": "json",
  "text/csv; charset=utf-8": "csv",
  "text/tab-separated-values; charset=utf-8": "tsv",
  "text/html; charset=utf-8": "html htm",
  "application/xml; charset=utf-8": "xml",
  "text/css; charset=utf-8": "css",
  "text/javascript; charset=utf-8": "js mjs cjs",
  "image/svg+xml": "svg",
  "image/png": "png",
  "image/jpeg": "jpg jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/bmp": "bmp",
  "application/pdf": "pdf",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
  "application/vnd.openxmlformats-officedocument.presentationml.presentation": "pptx",
  "application/zip": "zip",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "audio/mp4": "m4a",
  "video/mp4": "mp4",
  "video/webm": "webm",
  "video/quicktime": "mov",
};

const TYPE_OF = new Map(
  Object.entries(TYPES).flatMap(([type, extensions]) =>
    extensions.split(" ").map((extension) => [extension, type] as const),
  ),
);

/** How a file of a working folder is served, by its name alone. */
export function contentTypeOf(name: string): string {
  const [, extension = ""] = /.\.([^.]*)$/s.exec(name) ?? [];
  return TYPE_OF.get(extension.toLowerCase()) ?? "application/octet-stream";
}
