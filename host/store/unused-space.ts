import { closeSync, existsSync, openSync, readSync, writeSync } from "node:fs";

import type { SqlDatabase } from "./driver.ts";

// SQLite leaves copies of rows in the space between them when it moves them from page to page.
// `secure_delete` doesn't reach those, so a few words would outlive their record. Nothing can be done
// about that while the library is open; it takes half a second for a gigabyte once it is closed.

const NOTE = "deleted_rows";

/** Notes that the space is to be cleared when the library closes. */
export function noteDeletedRows(db: SqlDatabase): void {
  db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES (?, '1')").run(NOTE);
}

/** Whether that was noted; the note is gone then. */
export function takeNoteOfDeletedRows(db: SqlDatabase): boolean {
  return db.prepare("DELETE FROM meta WHERE key = ?").run(NOTE).changes > 0;
}

const PAGES_AT_ONCE = 256;
/** From here on, other pages can begin like those that hold rows. */
const MOST_BYTES = 2 ** 36;

/** Overwrites the space between the rows of a closed library. */
export function clearUnusedSpace(path: string): void {
  // A log beside the file means that somebody still works with it.
  if (existsSync(`${path}-wal`)) return;
  const file = openSync(path, "r+");
  try {
    const header = Buffer.alloc(100);
    readSync(file, header, 0, header.length, 0);
    const pageSize = header.readUInt16BE(16);
    const pages = Buffer.alloc(PAGES_AT_ONCE * pageSize);
    const zeros = Buffer.alloc(pageSize);
    for (let at = 0; at < MOST_BYTES; at += pages.length) {
      const length = readSync(file, pages, 0, pages.length, at);
      for (let page = 0; page < length; page += pageSize) {
        const [from, to] = unusedSpace(pages, page, at + page === 0 ? header.length : 0);
        if (from >= to || pages.compare(zeros, 0, to - from, from, to) === 0) continue;
        writeSync(file, zeros, 0, to - from, at + from);
      }
      if (length < pages.length) return;
    }
  } finally {
    closeSync(file);
  }
}

/** What lies between a page's list of cells and the cells themselves; nothing in a page of another kind. */
function unusedSpace(pages: Buffer, page: number, header: number): [from: number, to: number] {
  const start = page + header;
  const type = pages[start]!;
  const isTree = [2, 5, 10, 13].includes(type);
  if (!isTree) return [0, 0];
  const cells = pages.readUInt16BE(start + 3);
  const list = start + (type < 10 ? 12 : 8);
  return [list + 2 * cells, page + pages.readUInt16BE(start + 5)];
}
