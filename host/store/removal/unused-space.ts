import { closeSync, fdatasyncSync, fstatSync, openSync, readSync, writeSync } from "node:fs";
import { openDatabase, type SqlDatabase } from "../sql/driver.ts";

// SQLite leaves copies of rows in the space between them when it moves them from page to page.
// `secure_delete` doesn't reach those, so a few words would outlive their record. SQLite itself removes
// them only by writing the whole file anew (VACUUM), which takes eight seconds for a gigabyte. Here only
// that space is overwritten, of which the file format says that it holds nothing: whatever part of it
// reaches the disk before a crash, every row is as it was.

/** Its value is the page to begin with. */
const NOTE = "deleted_rows";

const PAGE_SIZE = 4096;
/** How many pages are written between two flushes to the disk, so that the time allowed covers the flushing. */
const PAGES_PER_FLUSH = 1024;
/**
 * Other kinds of pages begin with a page number of four bytes. Below this limit its first byte is 0, which
 * is no type of a b-tree page.
 */
const MOST_PAGES = 2 ** 24;
/** SQLite puts its locks here, and nothing else. */
const LOCK_PAGE = 2 ** 30 / PAGE_SIZE;
const HEADER_BYTES = 100;

/** Notes that the space is to be cleared when the library closes. */
export function noteDeletedRows(db: SqlDatabase): void {
  db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES (?, '0')").run(NOTE);
}

/** The page from which on the space is to be cleared; null when there is nothing to clear. */
export function firstPageToClear(db: SqlDatabase): number | null {
  const note = db.prepare<{ value: string }>("SELECT value FROM meta WHERE key = ?").get(NOTE);
  return note && Number(note.value);
}

/**
 * Clears the space in a library that this program has closed; what the time doesn't suffice for is left
 * for the next closing. Throws without any change when somebody else has the library open.
 */
export function clearUnusedSpace(path: string, isTimeUp: () => boolean): void {
  const db = openDatabase(path);
  let file: number | undefined;
  try {
    // The first access then locks the whole file, until this connection is closed.
    db.exec("PRAGMA locking_mode = EXCLUSIVE");
    const log = db.prepare("PRAGMA wal_checkpoint(TRUNCATE)").get();
    if (log?.["busy"] !== 0 || log["log"] !== 0) throw new Error("The log can't be emptied");
    const first = firstPageToClear(db);
    if (first === null) return;
    file = openSync(path, "r+");
    const next = clearPages(file, first, countPages(file), isTimeUp);
    if (next === null) db.prepare("DELETE FROM meta WHERE key = ?").run(NOTE);
    else db.prepare("UPDATE meta SET value = ? WHERE key = ?").run(String(next), NOTE);
  } finally {
    db.close();
    // Closing any descriptor of a file gives up all locks that this process has on it.
    if (file !== undefined) closeSync(file);
  }
}

/** Throws unless the file is laid out exactly as this program's libraries are. */
function countPages(file: number): number {
  const header = Buffer.alloc(HEADER_BYTES);
  readSync(file, header, 0, HEADER_BYTES, 0);
  const pages = header.readUInt32BE(28);
  const isKnown =
    header.toString("latin1", 0, 16) === "SQLite format 3\0" &&
    header.readUInt16BE(16) === PAGE_SIZE &&
    // No reserved bytes in the pages, and no pointer map (which `auto_vacuum` adds).
    header[20] === 0 &&
    header.readUInt32BE(52) === 0 &&
    pages < MOST_PAGES &&
    pages * PAGE_SIZE === fstatSync(file).size;
  if (!isKnown) throw new Error("Unknown layout of the library file");
  return pages;
}

/** Returns the page to go on with another time; null when all are done. What it did is on the disk then. */
function clearPages(file: number, first: number, count: number, isTimeUp: () => boolean) {
  const page = Buffer.alloc(PAGE_SIZE);
  const zeros = Buffer.alloc(PAGE_SIZE);
  let next = first;
  for (; next < count && !isTimeUp(); next++) {
    if (next % PAGES_PER_FLUSH === 0) fdatasyncSync(file);
    if (next === LOCK_PAGE) continue;
    if (readSync(file, page, 0, PAGE_SIZE, next * PAGE_SIZE) < PAGE_SIZE) {
      throw new Error("The library file ends in the middle of a page");
    }
    const [from, to] = unusedSpace(page, next === 0 ? HEADER_BYTES : 0);
    if (from >= to || page.compare(zeros, from, to, from, to) === 0) continue;
    writeSync(file, zeros, from, to - from, next * PAGE_SIZE + from);
  }
  fdatasyncSync(file);
  return next < count ? next : null;
}

/** The space between a b-tree page's cell pointers and its cells; nothing in a page of another kind. */
function unusedSpace(page: Buffer, start: number): [from: number, to: number] {
  const type = page[start]!;
  const isLeaf = type === 10 || type === 13;
  const isInterior = type === 2 || type === 5;
  if (!isLeaf && !isInterior) return [0, 0];
  const cells = page.readUInt16BE(start + 3);
  const from = start + (isLeaf ? 8 : 12) + 2 * cells;
  const to = page.readUInt16BE(start + 5);
  return to <= PAGE_SIZE ? [from, to] : [0, 0];
}
