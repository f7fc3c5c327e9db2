import { chmodSync, lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";

/** The longest that the walk holds the event loop at a time, in milliseconds. */
const HOLD_MS = 8;

export interface HardenCounts {
  dirs: number;
  files: number;
  changed: number;
  errors: number;
}

/**
 * Takes a folder with everything in it away from other users of this computer. What its owner may run
 * stays so. Folders named in `closed` are shut themselves, and nothing in them is touched.
 */
export async function hardenTree(
  root: string,
  closed: readonly string[] = [],
  platform: NodeJS.Platform = process.platform,
): Promise<HardenCounts> {
  const counts: HardenCounts = { dirs: 0, files: 0, changed: 0, errors: 0 };
  if (platform === "win32") return counts;
  let resumed = performance.now();
  const waiting = [{ path: root, name: "" }];
  for (let entry = waiting.pop(); entry; entry = waiting.pop()) {
    const { path, name } = entry;
    try {
      if (hardenEntry(path, counts) && !closed.includes(name))
        for (const inner of readdirSync(path))
          waiting.push({ path: join(path, inner), name: inner });
    } catch (error) {
      // The program is at work meanwhile, so files come and go.
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") counts.errors++;
    }
    if (performance.now() - resumed < HOLD_MS) continue;
    await setImmediate();
    resumed = performance.now();
  }
  return counts;
}

/** Returns whether it is a folder, which is readable to its owner now. */
function hardenEntry(path: string, counts: HardenCounts): boolean {
  const status = lstatSync(path);
  const isFolder = status.isDirectory();
  if (!isFolder && !status.isFile()) return false;
  counts[isFolder ? "dirs" : "files"]++;
  const wanted = isFolder || status.mode & 0o100 ? 0o700 : 0o600;
  if ((status.mode & 0o777) === wanted) return isFolder;
  try {
    chmodSync(path, wanted);
    counts.changed++;
  } catch {
    counts.errors++;
  }
  return isFolder;
}
