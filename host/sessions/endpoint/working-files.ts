import type { Stats } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, join, sep } from "node:path";
import {
  restoredPath,
  type FileTreeEntry,
  type FileTreeResult,
  type SessionHeader,
} from "#harness";
import { fileAnswer } from "#requests";
import { placeWithin, realpathDeep } from "../real-path.ts";
import { Refusal } from "./answers.ts";
import { contentTypeOf } from "./content-types.ts";

/** A file of the session's working folder. */
export async function readWorkingFile(
  header: SessionHeader,
  asked: string,
  range: string | null,
): Promise<Response> {
  const { path, inFolder } = locate(header, asked);
  const found = await statOf(path);
  if (found?.isDirectory()) throw new Refusal(400, "is_directory");
  // Pipes and devices have no end.
  if (!found?.isFile()) throw new Refusal(404, "file_not_found");
  const name = basename(inFolder);
  return fileAnswer(path, {
    name,
    type: contentTypeOf(name),
    size: found.size,
    cacheControl: "no-store",
    range,
  });
}

const byReading = new Intl.Collator("zh-Hans-CN");

/** What one folder of the working folder holds: folders first, each by name. */
export async function listWorkingFolder(
  header: SessionHeader,
  asked: string,
): Promise<FileTreeResult> {
  const { path, inFolder } = locate(header, asked);
  const names = await readdir(path).catch((error: NodeJS.ErrnoException) => {
    throw error.code === "ENOTDIR"
      ? new Refusal(400, "not_a_directory")
      : new Refusal(404, "dir_not_found");
  });
  const visible = names.filter((name) => !name.startsWith("."));
  const entries = await Promise.all(
    visible.map(async (name) => entryOf(name, await statOf(join(path, name)))),
  );
  return {
    path: inFolder.split(sep).join("/"),
    entries: entries
      .flat()
      .toSorted((a, b) =>
        a.kind === b.kind ? byReading.compare(a.name, b.name) : a.kind === "dir" ? -1 : 1,
      ),
  };
}

/** Broken links, pipes and devices are not listed. */
function entryOf(name: string, found: Stats | null): FileTreeEntry[] {
  if (found?.isDirectory()) return [{ name, kind: "dir", size: null, mtime: found.mtimeMs }];
  if (found?.isFile()) return [{ name, kind: "file", size: found.size, mtime: found.mtimeMs }];
  return [];
}

const statOf = (path: string) => stat(path).catch(() => null);

/** The real place of a path, which no link may lead out of the working folder. */
function locate(header: SessionHeader, asked: string): { path: string; inFolder: string } {
  if (header.cwdNeedsReconnect) throw new Refusal(409, "cwd_missing");
  const root = realpathDeep(header.cwd);
  const found = placeWithin(root, restoredPath(asked, header.restorePaths));
  if (!found) throw new Refusal(403, "outside_workspace");
  return found;
}
