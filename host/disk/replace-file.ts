import { randomBytes } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { renameSyncWhenFree, renameWhenFree } from "./rename.ts";

const beside = (path: string) => `${path}.${randomBytes(4).toString("hex")}.tmp`;

/**
 * Writes a small private file whole or not at all, also on a full disk or in a power cut: the old
 * content stands until the new one is on the disk. Its folder is made when missing.
 */
export function replaceFile(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = beside(path);
  try {
    const file = openSync(temporary, "wx", 0o600);
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSyncWhenFree(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** As `replaceFile`, and no power cut brings the old content back once this has returned. */
export function writeDurable(path: string, content: string | Uint8Array): void {
  replaceFile(path, content);
  if (process.platform === "win32") return; // There a folder can't be opened.
  const folder = openSync(dirname(path), "r");
  try {
    fsyncSync(folder);
  } finally {
    closeSync(folder);
  }
}

/** Writes a file of any size among the user's own, whole or not at all. */
export async function replaceUserFile(
  path: string,
  content: string | Uint8Array | Uint8Array[],
): Promise<void> {
  const temporary = beside(path);
  try {
    await writeFile(temporary, content, { flag: "wx", flush: true });
    await renameWhenFree(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
