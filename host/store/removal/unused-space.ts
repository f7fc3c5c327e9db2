import { closeSync, fdatasyncSync, fstatSync, openSync, readSync, writeSync } from "node:fs";
import { openDatabase, type SqlDatabase } from "../sql/driver.ts";

// SQLite leaves copies of rows in the space between them when it moves them from page to page.
// `secure_delete` doesn't reach those, so a few words would outlive their record. SQLite itself removes
// them only by writing the whole file anew (VACUUM), which takes eight seconds for a gigabyte. Here only
// that space is overwritten, of which the file format says that it holds nothing: whatever part of it
// reaches the disk before a crash, every row is as it was.

/**
 * Its value is the page to begin with and the one to end before, which may come first: after the last page
 * it goes on with the first.
 */
const NOTE = "deleted_rows";
type Round = { next: number; end: number };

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

/**
 * Notes that all the space is to be cleared when the library closes. A round that is under way goes on from
 * its page, else the end of a large library would never be reached while something is deleted every day.
 */
export function noteDeletedRows(db: SqlDatabase): void {
  const next = roundToClear(db)?.next ?? 0;
  keepRound(db, { next, end: next });
}

/** What is left to be cleared; null when there is nothing. */
export function roundToClear(db: SqlDatabase): Round | null {
  const note = db.prepare<{ value: string }>("SELECT value FROM meta WHERE key = ?").get(NOTE);
  if (!note) return null;
  // Earlier versions noted only the first number, and ended with the last page.
  const [next = 0, end = 0] = note.value.split(" ").map(Number);
  return { next, end };
}

function keepRound(db: SqlDatabase, { next, end }: Round): void {
  const keep = db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)");
  keep.run(NOTE, `${next} ${end}`);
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
    const round = roundToClear(db);
    if (!round) return;
    file = openSync(path, "r+");
    const left = clearPages(file, round, countPages(file), isTimeUp);
    if (left) keepRound(db, left);
    else db.prepare("DELETE FROM meta WHERE key = ?").run(NOTE);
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

/** Returns what is left for another time; null when all is done. What it did is on the disk then. */
function clearPages(file: number, round: Round, count: number, isTimeUp: () => boolean) {
  // The file may have become smaller since.
  let { next, end } = Math.max(round.next, round.end) < count ? round : { next: 0, end: 0 };
  let left = end > next ? end - next : end - next + count;
  for (let done = 0; left > 0 && !isTimeUp(); done++, left--) {
    if (done % PAGES_PER_FLUSH === PAGES_PER_FLUSH - 1) fdatasyncSync(file);
    clearPage(file, next);
    next = (next + 1) % count;
  }
  fdatasyncSync(file);
  return left > 0 ? { next, end } : null;
}

const page = Buffer.alloc(PAGE_SIZE);
const zeros = Buffer.alloc(PAGE_SIZE);

function clearPage(file: number, number: number): void {
  if (number === LOCK_PAGE) return;
  const start = number * PAGE_SIZE;
  if (readSync(file, page, 0, PAGE_SIZE, start) < PAGE_SIZE) {
    throw new Error("The library file ends in the middle of a page");
  }
  const [from, to] = unusedSpace(page, number === 0 ? HEADER_BYTES : 0);
  if (from >= to || page.compare(zeros, from, to, from, to) === 0) return;
  writeSync(file, zeros, from, to - from, start + from);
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
