import { createHash, hash } from "node:crypto";
import { createReadStream, readFileSync, realpathSync, statfsSync, statSync } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { join } from "node:path";
import { ensure } from "./error.ts";

export const MEBIBYTE = 1024 * 1024;

/** Up to this size a file is read and written in one call. A working folder may hold 100,000 small ones. */
export const isSmall = (size: number): boolean => size <= MEBIBYTE;

export function contentOf(path: string): Iterable<Buffer> | AsyncIterable<Buffer> {
  if (isSmall(statSync(path).size)) return [readFileSync(path)];
  return createReadStream(path, { highWaterMark: MEBIBYTE });
}

export async function hashFile(path: string): Promise<string> {
  if (isSmall(statSync(path).size)) return hash("sha256", readFileSync(path));
  const sum = createHash("sha256");
  for await (const bytes of contentOf(path)) sum.update(bytes);
  return sum.digest("hex");
}

/** `blocks`: the number of files and folders to be made, each of which takes at least one disk block. */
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

/** Syncs a folder, so that a rename in it survives a power cut. Windows does so by itself. */
export async function flushFolder(folder: string): Promise<void> {
  if (process.platform === "win32") return;
  await using handle = await open(folder, "r");
  await handle.sync();
}

/** Syncing this many files at once takes a quarter of the time, since the disk writes them together. */
const FLUSHES_AT_ONCE = 16;

/** Syncs a file, or a folder with everything in it. */
export async function flushTree(path: string): Promise<void> {
  if (!statSync(path).isDirectory()) {
    await flushFile(path);
    return;
  }
  const entries = await readdir(path, { recursive: true, withFileTypes: true });
  const paths = entries
    .values()
    .map((entry) => [join(entry.parentPath, entry.name), entry.isDirectory()] as const);
  async function flushNext(): Promise<void> {
    for (const [each, isFolder] of paths) await (isFolder ? flushFolder(each) : flushFile(each));
  }
  await Promise.all(Array.from({ length: FLUSHES_AT_ONCE }, flushNext));
  await flushFolder(path);
}

async function flushFile(path: string): Promise<void> {
  await using handle = await open(path, "r+");
  await handle.sync();
}
