import { i18n } from "./locale.ts";

/** The extensions that the window takes, by group. */
export const ACCEPTED_TYPES = {
  text: ["txt", "md", "markdown", "log", "json", "csv", "tsv", "html", "htm", "srt", "vtt"],
  document: ["pdf", "docx", "xlsx", "xlsm"],
  image: ["png", "jpg", "jpeg", "gif", "webp"],
  audio: ["mp3", "m4a", "wav", "aac", "flac", "ogg"],
  /** Archives of chats, as other programs export them. */
  export: ["zip"],
};
type UploadGroup = keyof typeof ACCEPTED_TYPES;

const GROUPS = Object.entries(ACCEPTED_TYPES) as [UploadGroup, string[]][];
const VIDEO = ["mp4", "mov", "mkv", "webm", "avi", "opus"];

/** What the file picker offers. */
export const UPLOAD_ACCEPT = GROUPS.flatMap(([, extensions]) => extensions)
  .map((ext) => `.${ext}`)
  .join(",");

export type UploadClass =
  | { ok: true; group: UploadGroup; ext: string }
  | { ok: false; ext: string; reason: string };

/** Warns early of a file that the server would refuse; the server has the last word. */
export function classifyUpload(name: string): UploadClass {
  const ext = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const group = GROUPS.find(([, extensions]) => extensions.includes(ext))?.[0];
  if (group) return { ok: true, group, ext };
  return { ok: false, ext, reason: refusalOf(ext) };
}

function refusalOf(ext: string): string {
  if (VIDEO.includes(ext)) return i18n.t("ui:upload.video");
  if (ext === "heic") return i18n.t("ui:upload.heic");
  return ext ? i18n.t("ui:upload.ext", { ext }) : i18n.t("ui:upload.unknown");
}
