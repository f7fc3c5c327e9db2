import { readlinkSync, realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";

/**
 * The real path of a file that may not exist yet: its nearest existing folder is resolved, the missing rest kept.
 * A link to a missing file is followed too, since writing through it would make the file at the link's target.
 */
export function realpathDeep(path: string, links = 40): string {
  try {
    return realpathSync(path);
  } catch {
    const parent = dirname(path);
    if (parent === path || links === 0) return path;
    const folder = realpathDeep(parent, links);
    // A link is looked for below the resolved folder: the path as given may lead through a missing one.
    const place = join(folder, basename(path));
    const target = linkTarget(place);
    return target === undefined ? place : realpathDeep(resolve(folder, target), links - 1);
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

/** The way from a folder to a path in it, empty for the folder itself; null when the path lies elsewhere. */
export function pathWithin(folder: string, path: string): string | null {
  const way = relative(folder, path);
  const leaves = way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leaves ? null : way;
}
