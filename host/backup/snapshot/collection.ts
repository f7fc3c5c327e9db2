import {
  chmodSync,
  constants,
  copyFileSync,
  linkSync,
  lstatSync,
  readdirSync,
  readFileSync,
  writeFileSync,
  type Stats,
} from "node:fs";
import { dirname, join } from "node:path";
import type { BackupIssue } from "#api";
import { mkdirPrivate, removeSyncWhenFree } from "#disk";
import { ensure } from "../error.ts";
import { isSmall } from "../files.ts";
import { MOST_ENTRIES } from "../manifest.ts";
import { freePath, isArchivePath, isWorkingFile } from "../paths.ts";

type Planned = {
  source: string;
  path: string;
  stats: Stats;
  isOriginal: boolean;
  /** Its copy lies in the stage already. */
  isAhead: boolean;
};

/** What was seen of the files whose copies lie in the stage already, by their paths there. */
export type Copied = ReadonlyMap<string, Stats>;

/** The coarsest timestamps of any file system: a file may change again within this time and keep its own. */
const COARSEST_TIME_MS = 2000;

/** What goes into a backup and what can't: first listed, then copied into the stage. */
export class Collection {
  readonly directories: string[] = [];
  /** The own names of files and folders that couldn't keep them in the archive, by their paths there. */
  readonly names: Record<string, string> = {};
  readonly #files: Planned[] = [];
  readonly #issues = new Map<string, BackupIssue>();
  /** Keyed by their lower case, since some file systems ignore case. */
  readonly #taken = new Map<string, string>();
  /** What must still be as it was once everything is copied. */
  readonly #seen = new Map<string, Stats>();
  readonly #ahead: Copied;
  #folder = "";

  constructor(ahead: Copied = new Map()) {
    this.#ahead = ahead;
  }

  get issues(): BackupIssue[] {
    return [...this.#issues.values()];
  }

  /** What copying will need; originals are only linked. */
  get bytesToCopy(): number {
    const toCopy = this.#files.filter((file) => !file.isOriginal && !file.isAhead);
    return toCopy.reduce((sum, { stats }) => sum + stats.size, 0);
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
    if (stats) this.#file(source, path, stats, isOriginal);
    else if (!optional) this.note(path, "missing");
  }

  #file(source: string, path: string, stats: Stats, isOriginal = false): void {
    if (!stats.isFile()) {
      this.note(path, stats.isSymbolicLink() ? "symlink" : "unsupported");
    } else if (this.#take(path)) {
      const earlier = this.#ahead.get(path);
      const isAhead = isUntouched(stats, earlier);
      if (!isAhead) this.#seen.getOrInsert(source, stats);
      // Keeping equal values twice for 100,000 files would cost more time than looking at them.
      const file = { source, path, stats: isAhead ? earlier : stats, isOriginal, isAhead };
      ensure(this.#files.push(file) <= MOST_ENTRIES, "backup_too_large");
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
      this.#file(source, path, stats);
      return;
    }
    this.#seen.getOrInsert(source, stats);
    // The folder of all working folders is made when the library opens.
    const isNew = path.split("/").length > 3 && this.#take(path);
    const names = this.#unlessForbidden(path, () => readdirSync(source));
    for (const name of names ?? []) this.tree(join(source, name), this.#pathOf(path, name), true);
    if (isNew && names?.length === 0) {
      ensure(this.directories.push(path) <= MOST_ENTRIES, "backup_too_large");
    }
  }

  /** Copies what is listed although it may still change, and answers which copies can be relied on until it does. */
  copyAhead(stage: string, latest = Date.now() - COARSEST_TIME_MS): Copied {
    const settled = this.#files.filter(({ stats }) => stats.ctimeMs < latest);
    for (const file of settled) put(file, this.#place(file, stage));
    return new Map(settled.map(({ path, stats }) => [path, stats]));
  }

  /** Copies what is listed, and answers the paths that are now in the stage. */
  copyInto(stage: string): string[] {
    this.#removeOutdated(stage);
    const copied = this.#files.filter((file) => {
      if (file.isAhead) return true;
      ensure(look(file.source), "backup_source_changed");
      return this.#unlessForbidden(file.path, () => {
        const target = this.#place(file, stage);
        // A folder may have lain there before.
        if (this.#ahead.size > 0) removeSyncWhenFree(target);
        return put(file, target);
      });
    });
    for (const [source, stats] of this.#seen) {
      ensure(isUnchanged(stats, look(source)), "backup_source_changed");
    }
    return copied.map(({ path }) => path);
  }

  #removeOutdated(stage: string): void {
    const current = this.#files.filter(({ isAhead }) => isAhead);
    if (current.length === this.#ahead.size) return;
    const paths = new Set(current.map(({ path }) => path));
    for (const path of this.#ahead.keys())
      if (!paths.has(path)) removeSyncWhenFree(join(stage, path));
  }

  /** Where a file goes in the stage; its folder is there then. */
  #place({ path }: Planned, stage: string): string {
    const target = join(stage, path);
    const folder = dirname(target);
    // Files come folder by folder, so each folder is made only once.
    if (folder !== this.#folder) mkdirPrivate(folder);
    this.#folder = folder;
    return target;
  }

  /** Where a listed file goes: in an archive no name has "\\" or ":", and no two differ only in case. */
  #pathOf(folder: string, name: string): string {
    const listed = `${folder}/${name}`;
    // A Mac may write "ü" as two characters and takes both forms for one name; elsewhere nobody would find the file.
    const isMacs = process.platform === "darwin" && isWorkingFile(listed);
    const own = isMacs ? listed.normalize() : listed;
    const isTaken = (path: string) => this.#taken.has(path.toLowerCase());
    const path = freePath(own.replace(/[\\:]/g, "_"), isTaken);
    if (path !== own && isArchivePath(path)) this.names[path] = own.slice(folder.length + 1);
    return path;
  }

  /** False for a path that was taken before, and for one that no reader would accept. */
  #take(path: string): boolean {
    const key = path.toLowerCase();
    const earlier = this.#taken.get(key);
    if (earlier === undefined && isArchivePath(path)) {
      this.#taken.set(key, path);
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

const isUnchanged = (stats: Stats, other: Stats | null | undefined): other is Stats =>
  stats.size === other?.size && stats.mtimeMs === other.mtimeMs && stats.ino === other.ino;

/** Compares the ctime too, which also shows changes that kept the mtime. A new hard link changes it as well. */
const isUntouched = (stats: Stats, other: Stats | undefined): other is Stats =>
  isUnchanged(stats, other) && stats.ctimeMs === other.ctimeMs && stats.mode === other.mode;

/** Originals never change, so a hard link serves as their copy. */
function put({ source, stats, isOriginal }: Planned, target: string): true {
  try {
    if (isOriginal) {
      linkSync(source, target);
      return true;
    }
  } catch {
    // Another disk, or one without links.
  }
  const mode = stats.mode & 0o111 ? 0o700 : 0o600;
  if (isSmall(stats.size)) {
    writeFileSync(target, readFileSync(source), { mode });
    return true;
  }
  copyFileSync(source, target, constants.COPYFILE_FICLONE);
  chmodSync(target, mode);
  return true;
}
