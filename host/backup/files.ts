import { createHash } from "node:crypto";
import { createReadStream, realpathSync, statfsSync } from "node:fs";
import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { ensure } from "./error.ts";

export const MEBIBYTE = 1024 * 1024;

export async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const bytes of createReadStream(path, { highWaterMark: MEBIBYTE })) {
    hash.update(bytes as Buffer);
  }
  return hash.digest("hex");
}

/** `blocks`: how many files and folders are made, each of which takes a block however small it is. */
export function requireSpace(folder: string, bytes: number, blocks = 0): void {
  const { bavail, bsize } = statfsSync(folder);
  ensure(bytes + blocks * bsize <= bavail * bsize, "backup_space");
}

/** The path with its links resolved; as it is, when it leads nowhere. */
export function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

/** Puts the names in a folder on the disk, so that a rename survives a power cut. Windows does so by itself. */
export async function flushFolder(folder: string): Promise<void> {
  if (process.platform === "win32") return;
  await using handle = await open(folder, "r");
  await handle.sync();
}

/** Puts a file, or a folder with all in it, on the disk. */
export async function flushTree(path: string): Promise<void> {
  if ((await stat(path)).isDirectory()) {
    for (const name of await readdir(path)) await flushTree(join(path, name));
    await flushFolder(path);
    return;
  }
  await using handle = await open(path, "r+");
  await handle.sync();
}
