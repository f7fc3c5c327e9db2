import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { SqlDatabase } from "../sql/driver.ts";
import { SqliteMetaStore } from "../meta.ts";
import { fullTextTables, type FullTextKind } from "../schema/schema-search.ts";
import { FullTextIndex } from "../search/fulltext.ts";
import { noteDeletedRows } from "./unused-space.ts";

// A step holds the event loop for some 5 to 20 milliseconds.

/** How long one step deletes rows. The index itself is written at the commit, which takes several times as long. */
const DELETING_MS = 1;
const PAGES_PER_STEP = 32;
/** So many deleted rows are looked up at a time. */
const ROWS_AT_ONCE = 1000;
/** A pause at the start, so that the request that asked for the erasure is answered first. */
const FIRST_REST_MS = 50;
/** Emptying the log waits for its thread while so many pages are not in the library file yet. */
const UNFOLDED_PAGES = 100;
/** When the log can't be emptied yet, it is tried again after this time. */
export const LOG_WAIT_MS = 200;
/**
 * The most times that it waits for the thread: while a library is written to all the time, its log is never
 * folded in whole.
 */
const MOST_FOLDS = 10;

const KINDS = Object.keys(fullTextTables) as FullTextKind[];
/** Its value changes with each request, so that one made during an erasure is not taken for done. */
const requestKey = (kind: FullTextKind) => `erasure:${kind}`;

/**
 * Takes deleted words out of the library file. SQLite overwrites rows that go (`secure_delete`), but the
 * full-text index only notes that they went, and keeps their words until all its parts are merged. In a
 * large library that takes seconds, so it is done in small steps, and goes on when the library opens again.
 */
export class Erasure {
  readonly #db: SqlDatabase;
  #work: Promise<void> | null = null;
  readonly #closing = new AbortController();
  #isEnded = false;

  constructor(db: SqlDatabase) {
    this.#db = db;
  }

  /** Notes that words must leave these indexes, in the transaction that removes them. */
  request(kinds: readonly FullTextKind[]): void {
    const meta = new SqliteMetaStore(this.#db);
    for (const kind of kinds) meta.set(requestKey(kind), randomUUID());
  }

  /** Does in the background what was requested; false when the library can't be written to. */
  begin(): boolean {
    if (this.#work) return true;
    const steps = eraseDeleted(this.#db);
    try {
      if (steps.next().done) return true;
      // Fails as the steps would, but at once, and changes nothing.
      this.#db.exec("DELETE FROM meta WHERE false");
    } catch (error) {
      warn(error);
      return false;
    }
    this.#work = this.#goOn(steps)
      .catch(warn)
      .finally(() => (this.#work = null));
    return true;
  }

  /** When what has begun has ended. */
  async settled(): Promise<void> {
    await this.#work;
  }

  /** Goes on without rests, for so long at most: the library is about to close. */
  async finish(milliseconds: number): Promise<void> {
    this.#closing.abort();
    this.begin();
    if (this.#work) await Promise.race([this.#work, pause(milliseconds, null, { ref: false })]);
  }

  /** Does now as much as the time allows, and waits for no reader. After `finish` there is no more time. */
  hurry(milliseconds: number): void {
    if (this.#closing.signal.aborted) return;
    const end = performance.now() + milliseconds;
    try {
      for (const wait of eraseDeleted(this.#db)) if (wait || performance.now() > end) return;
    } catch (error) {
      warn(error);
    }
  }

  /** Before the library closes. */
  end(): void {
    this.#isEnded = true;
  }

  /** Leaves the event loop to others for as long as each step took. */
  async #goOn(steps: Iterator<number | void>): Promise<void> {
    let rest = FIRST_REST_MS;
    while (true) {
      // Merging a large index writes hundreds of megabytes; without this a commit would fold them in itself.
      await this.#db.log.catchUp();
      await this.#rest(rest);
      if (this.#isEnded) return;
      const start = performance.now();
      const { done, value } = steps.next();
      if (done) return;
      rest = value ?? performance.now() - start;
    }
  }

  /** Before a closing, waiting for the log's thread would take up all the time that there is. */
  async #rest(milliseconds: number): Promise<void> {
    const { signal } = this.#closing;
    if (!signal.aborted) await pause(milliseconds, null, { signal }).catch(() => {});
    if (signal.aborted) await pause(0);
  }
}

/** Does all that was requested at once, in a copy of a library that nobody else has open. */
export function finishErasure(db: SqlDatabase): void {
  Array.from(eraseDeleted(db));
}

function warn(error: unknown): void {
  console.warn("[store] deleted words stay in the library file for now:", error);
}

/** Yields once it has found work and after each step, with a time to wait where there is a reason. */
export function* eraseDeleted(db: SqlDatabase): Generator<number | void> {
  const deletedRows = db.prepare<{ row: number; kind: FullTextKind }>(
    `SELECT row_id AS row, kind FROM fulltext_rows
     WHERE kind IN ('chunk', 'node', 'event') AND item_id IS NULL LIMIT ${ROWS_AT_ONCE}`,
  );
  const indexes = new Map(KINDS.map((kind) => [kind, new FullTextIndex(db, kind)]));
  const meta = new SqliteMetaStore(db);
  const settle = db.prepare("DELETE FROM meta WHERE key = ? AND value = ?");
  while (true) {
    const rows = deletedRows.all();
    const requests = KINDS.flatMap((kind) => {
      const value = meta.get(requestKey(kind));
      return value === null ? [] : [{ kind, value }];
    });
    if (rows.length === 0 && requests.length === 0) return;
    yield;
    yield* inSteps(db, rows, ({ row, kind }) => indexes.get(kind)!.deleteRow(row));
    // Rows also go when nodes are merged or a text is cut anew; their words are no secret.
    if (requests.length === 0 || rows.length === ROWS_AT_ONCE) continue;
    for (const { kind } of requests) yield* mergeIndex(db, kind);
    yield* emptyLog(db);
    noteDeletedRows(db);
    for (const { kind, value } of requests) settle.run(requestKey(kind), value);
  }
}

/** Does as much of the work in one transaction as fits into a step. */
function* inSteps<T>(db: SqlDatabase, items: T[], work: (item: T) => void): Generator<void> {
  for (let next = 0; next < items.length; yield) {
    const end = performance.now() + DELETING_MS;
    db.transaction(() => {
      do work(items[next++]!);
      while (next < items.length && performance.now() < end);
    });
  }
}

function* mergeIndex(db: SqlDatabase, kind: FullTextKind): Generator<void> {
  const index = new FullTextIndex(db, kind);
  const changes = db.prepare<{ count: number }>("SELECT total_changes() AS count");
  const changed = () => changes.get()!.count;
  // A negative number begins to merge all parts into one, positive ones go on until nothing changes.
  let pages = -PAGES_PER_STEP;
  while (true) {
    const before = changed();
    db.transaction(() => index.merge(pages));
    if (changed() - before < 2) break;
    yield;
    pages = PAGES_PER_STEP;
  }
  dropLastMarks(db, fullTextTables[kind].table);
}

/**
 * FTS5 marks deleted rows with tombstones, which contain their words and are dropped only by a merge into
 * the last level. A merged index that is hardly larger than one write can end up below that level, and is
 * then rebuilt, which is soon done. The index's structure record shows this by ending with an empty level.
 */
export function dropLastMarks(db: SqlDatabase, table: string): void {
  const structure = `SELECT 1 FROM ${table}_data WHERE id = 10 AND substr(block, -2) = x'0000'`;
  if (db.prepare(structure).get()) db.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`);
}

/** The log holds words too, and can't be emptied while somebody reads an earlier state of the library. */
function* emptyLog(db: SqlDatabase): Generator<number> {
  for (let folds = 0; folds < MOST_FOLDS && db.log.foldSoon(UNFOLDED_PAGES); folds++)
    yield LOG_WAIT_MS;
  while (!db.log.empty()) yield LOG_WAIT_MS;
}
