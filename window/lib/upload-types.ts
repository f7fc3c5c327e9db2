import { FILE_KINDS, fileKindOf, type FileGroup } from "#api";
import { i18n } from "./locale.ts";
import { getServerInfo } from "./server-info.ts";

const VIDEO = ["mp4", "mov", "mkv", "webm", "avi", "opus"];

/** What the file picker offers. */
export const uploadAccept = () =>
  FILE_KINDS.filter(({ group }) => group !== "audio" || getServerInfo().transcribes)
    .map(({ extension }) => `.${extension}`)
    .join(",");

export type UploadClass =
  | { ok: true; group: FileGroup; ext: string }
  | { ok: false; ext: string; reason: string };

/** Warns early of a file that the server would refuse; the server has the last word. */
export function classifyUpload(name: string): UploadClass {
  const ext = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const group = fileKindOf(ext)?.group;
  if (group) return { ok: true, group, ext };
  return { ok: false, ext, reason: refusalOf(ext) };
}

function refusalOf(ext: string): string {
  if (VIDEO.includes(ext)) return i18n.t("ui:upload.video");
  if (ext === "heic") return i18n.t("ui:upload.heic");
  return ext ? i18n.t("ui:upload.ext", { ext }) : i18n.t("ui:upload.unknown");
}
