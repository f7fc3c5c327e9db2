import {
  chmodSync,
  constants,
  copyFileSync,
  linkSync,
  lstatSync,
  readdirSync,
  type Stats,
} from "node:fs";
import { dirname, join } from "node:path";
import type { BackupIssue } from "#api";
import { mkdirPrivate } from "#disk";
import { ensure } from "../error.ts";
import { MOST_ENTRIES } from "../manifest.ts";
import { isArchivePath } from "../paths.ts";

type Planned = { source: string; path: string; size: number; isOriginal: boolean };

/** What goes into a backup and what can't: first listed, then copied into the stage. */
export class Collection {
  readonly directories: string[] = [];
  readonly #files: Planned[] = [];
  readonly #issues = new Map<string, BackupIssue>();
  /** By their lower case: other systems don't tell such paths apart. */
  readonly #taken = new Map<string, string>();
  readonly #stamps = new Map<string, string>();

  get issues(): BackupIssue[] {
    return [...this.#issues.values()];
  }

  /** What copying will need; originals are only linked. */
  get bytesToCopy(): number {
    return this.#files.reduce((sum, { size, isOriginal }) => sum + (isOriginal ? 0 : size), 0);
  }

  note(path: string, reason: BackupIssue["reason"]): void {
    this.#issues.set(`${reason} ${path}`, { path, reason });
  }

  /** Keeps a path free for a file that is made later. */
  reserve(path: string): void {
    ensure(this.#take(path), "backup_path_collision");
  }

  file(source: string, path: string, { optional = false, isOriginal = false } = {}): void {
    const stats = look(source);
    if (!stats) {
      if (!optional) this.note(path, "missing");
    } else if (!stats.isFile()) {
      this.note(path, stats.isSymbolicLink() ? "symlink" : "unsupported");
    } else if (this.#take(path)) {
      this.#stamps.getOrInsert(source, stampOf(stats));
      ensure(
        this.#files.push({ source, path, size: stats.size, isOriginal }) <= MOST_ENTRIES,
        "backup_too_large",
      );
    }
  }

  /** A folder may be missing. What is listed and still can't be found has a name that isn't Unicode. */
  tree(source: string, path: string, isListed = false): void {
    const stats = look(source);
    if (!stats) {
      if (isListed) this.note(path, "unsupported");
      return;
    }
    if (!stats.isDirectory()) {
      this.file(source, path);
      return;
    }
    this.#stamps.getOrInsert(source, stampOf(stats));
    const names = this.#unlessForbidden(path, () => readdirSync(source));
    for (const name of names ?? []) this.tree(join(source, name), `${path}/${name}`, true);
    // The folder of all working folders is made when the library opens.
    if (names?.length === 0 && path.split("/").length > 3 && this.#take(path)) {
      ensure(this.directories.push(path) <= MOST_ENTRIES, "backup_too_large");
    }
  }

  /** Copies what is listed, and answers the paths that are now in the stage. */
  copyInto(stage: string): string[] {
    const copied = this.#files.filter((file) => {
      const target = join(stage, file.path);
      mkdirPrivate(dirname(target));
      ensure(look(file.source), "backup_source_changed");
      return this.#unlessForbidden(file.path, () => place(file, target));
    });
    for (const [source, stamp] of this.#stamps) {
      ensure(stampOf(look(source)) === stamp, "backup_source_changed");
    }
    return copied.map(({ path }) => path);
  }

  /** False for a path that was taken before, and for one that no reader would accept. */
  #take(path: string): boolean {
    const earlier = this.#taken.get(path.toLowerCase());
    if (earlier === undefined && isArchivePath(path)) {
      this.#taken.set(path.toLowerCase(), path);
      return true;
    }
    if (earlier !== path) this.note(path, "unsupported");
    return false;
  }

  #unlessForbidden<Result>(path: string, work: () => Result): Result | null {
    try {
      return work();
    } catch (error) {
      const { code = "" } = error as NodeJS.ErrnoException;
      if (!["EACCES", "EPERM", "EBUSY", "ENAMETOOLONG"].includes(code)) throw error;
      this.note(path, "unsupported");
      return null;
    }
  }
}

/** What lies at a path, without following a link; null when nothing can be seen there. */
export function look(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

function stampOf(stats: Stats | null): string {
  return stats ? `${stats.size} ${stats.mtimeMs} ${stats.ino}` : "";
}

/** Originals never change, so a second name serves as their copy. */
function place({ source, isOriginal }: Planned, target: string): true {
  try {
    if (isOriginal) {
      linkSync(source, target);
      return true;
    }
  } catch {
    // Another disk, or one without links.
  }
  copyFileSync(source, target, constants.COPYFILE_FICLONE);
  chmodSync(target, lstatSync(target).mode & 0o111 ? 0o700 : 0o600);
  return true;
}
