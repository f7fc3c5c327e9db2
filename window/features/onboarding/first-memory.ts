/*
 * Describes what the user may add as a first memory and turns it into files. Each kind of draft
 * has its own shape, and filesOf reduces them all to one list.
 */
import { FILE_KINDS, type FileGroup } from "#api";
import { classifyUpload, i18n } from "#window/lib";

export type FileMethod = "file" | "audio";

export type FirstMemoryDraft =
  | { kind: FileMethod; files: File[] }
  | { kind: "paste"; text: string }
  | { kind: "external" };

export function emptyDraft(kind: FirstMemoryDraft["kind"]): FirstMemoryDraft {
  if (kind === "external") return { kind };
  return kind === "paste" ? { kind, text: "" } : { kind, files: [] };
}

const methodOf = (group: FileGroup): FileMethod => (group === "audio" ? "audio" : "file");

/** What a method's file picker offers. */
export const acceptOf = (method: FileMethod): string =>
  FILE_KINDS.filter(({ group }) => methodOf(group) === method)
    .map(({ extension }) => `.${extension}`)
    .join(",");

/**
 * Judged by the file's name alone, not by its content. An audio file fits only "audio", and every
 * other accepted group fits only "file".
 */
export function fits(method: FileMethod, { name }: File): boolean {
  const upload = classifyUpload(name);
  return upload.ok && methodOf(upload.group) === method;
}

/** What the library gets of a draft; a text goes exactly as it was typed. */
export function filesOf(draft: FirstMemoryDraft | null): File[] {
  if (!draft || draft.kind === "external") return [];
  if (draft.kind !== "paste") return draft.files;
  const name = `${i18n.t("onboarding:onboarding.firstMemory.pasteFileName")}.txt`;
  // Trimming only decides whether there is anything to keep; blank text gives no file.
  return draft.text.trim() ? [new File([draft.text], name, { type: "text/plain" })] : [];
}
