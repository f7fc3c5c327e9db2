const extensions = {
  doc: ["md", "markdown", "docx", "doc", "rtf"],
  text: ["txt", "log"],
  pdf: ["pdf"],
  table: ["csv", "tsv", "xlsx", "xlsm", "xls"],
  code: "json js ts tsx jsx py go rs java kt swift c h cpp cs rb php sh yaml yml toml xml sql css".split(
    " ",
  ),
  web: ["html", "htm"],
  archive: ["zip", "tar", "gz", "7z", "rar"],
  slides: ["pptx", "ppt", "key"],
  image: ["png", "jpg", "jpeg", "gif", "webp", "heic", "svg", "bmp"],
  audio: ["mp3", "m4a", "wav", "aac", "flac", "ogg"],
  video: ["mp4", "mov", "mkv", "webm", "avi"],
};

/** What a file looks like in the interface; a conversation can't be recognised by its name. */
export type FileFamily = keyof typeof extensions | "conversation" | "file";

const familyOf = new Map(
  Object.entries(extensions).flatMap(([family, names]) =>
    names.map((name) => [name, family as FileFamily]),
  ),
);

/** The last extension in lower case; none for a name like ".env". */
export function extensionOf(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}

/** An attachment's kind comes from its content, which is more reliable than its name. */
export function fileFamilyOf(name: string, kind?: string): FileFamily {
  if (kind === "image" || kind === "audio" || kind === "video") return kind;
  return familyOf.get(extensionOf(name)) ?? "file";
}
