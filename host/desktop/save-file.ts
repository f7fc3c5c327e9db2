import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { diskFullText, replaceUserFile } from "#disk";
import { chooseFileToSave, downloadsFolder, type FileKind } from "#platform";
import { t } from "./translation.ts";

/** "name.md", else "name (2).md" and so on. */
function freePath(path: string): string {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let copy = 2; existsSync(free); copy++) free = join(dir, `${name} (${copy})${ext}`);
  return free;
}

/**
 * Adds a missing extension, without which a dialog wouldn't offer the file later. The user agreed to replace
 * a file of the typed name only, so the longer name has to be free.
 */
function withExtension(path: string, kind?: FileKind): string {
  const extension = kind ? `.${kind.extension}` : "";
  return path.toLowerCase().endsWith(extension) ? path : freePath(path + extension);
}

/**
 * Asks where a file is to be saved; null when the user cancels. On a system without dialogs the file
 * goes into the folder for downloads.
 */
export async function chooseSavePath(
  suggestedName: string,
  platform: NodeJS.Platform,
  kind?: FileKind,
): Promise<string | null> {
  const downloads = downloadsFolder(platform);
  const name = suggestedName.split(/[\\/]/).at(-1)!.replace(/^\.*$/, "export");
  const title = t("shell.exportTitle");
  const choice = await chooseFileToSave(title, join(downloads, name), platform, kind);
  if (choice === "cancelled") return null;
  if (choice !== "unavailable") return withExtension(choice.path, kind);
  await mkdir(downloads, { recursive: true });
  return freePath(join(downloads, name));
}

/** Writes a file among the user's own; a failure names the folder, unless its disk is full. */
export async function writeChosenFile(path: string, content: string | Uint8Array[]): Promise<void> {
  await replaceUserFile(path, content).catch((cause: NodeJS.ErrnoException) => {
    const unwritten = () =>
      t("shell.saveFailed", { folder: dirname(path), reason: cause.code ?? cause.message });
    throw new Error(diskFullText(cause) ?? unwritten(), { cause });
  });
}

/** Saves a text where the user says, and answers that path; null when the user cancels. */
export async function saveTextFile(
  { suggestedName, content }: { suggestedName: string; content: string },
  platform: NodeJS.Platform,
): Promise<string | null> {
  const path = await chooseSavePath(suggestedName, platform);
  if (path) await writeChosenFile(path, content);
  return path;
}
