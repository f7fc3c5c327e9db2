import type { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";
import { Worker } from "node:worker_threads";

/** What the thread of a log is doing; it and the host change this in shared memory. */
export const LogThread = { idle: 0, asked: 1, folding: 2, stopping: 3, gone: 4 } as const;

export type LogWorkerData = { path: string; state: Int32Array };

/** The thread is asked when so many pages of the log are not in the library file yet. */
const FOLDED_FROM_PAGES = 4000;
/**
 * A log starts again from its beginning only after it was folded in whole. From this size on, SQLite's own
 * checkpoints within commits see to that.
 */
const LONGEST_LOG_PAGES = 16_000;
/**
 * From this size on, a writer that can wait lets the thread catch up: how often it looks, and how long it
 * waits at most.
 */
const CATCHING_UP = { pages: 10_000, everyMs: 5, mostMs: 1000 };
/** How long the host waits at most for a fold that is under way, when it needs the file for itself. */
const STOPPING_MS = 10_000;

/**
 * The write-ahead log of a connection. Folding it into the database file (a checkpoint) waits for the disk
 * twice, and SQLite does that within some unlucky commit. Here a thread does it while writing goes on.
 */
export class WriteLog {
  readonly #database: DatabaseSync;
  #path: string | null = null;
  #state: Int32Array | null = null;

  constructor(database: DatabaseSync) {
    this.#database = database;
  }

  /** From now on a thread folds the log in. A database in memory has no log. */
  foldInThread(): void {
    this.#path = this.#database.location();
    this.#database.exec(`PRAGMA wal_autocheckpoint = ${LONGEST_LOG_PAGES}`);
  }

  /** Asks the thread if at least so many pages wait, and tells whether it was asked. Never throws. */
  foldSoon(pages = FOLDED_FROM_PAGES): boolean {
    if (!this.#path || this.#pages().waiting < pages) return false;
    const state = this.#state;
    if (
      state &&
      Atomics.compareExchange(state, 0, LogThread.idle, LogThread.asked) !== LogThread.gone
    ) {
      Atomics.notify(state, 0);
    } else {
      this.#startThread(this.#path);
    }
    return true;
  }

  /** To be awaited between the steps of long writing, which would otherwise never leave the log folded in whole. */
  async catchUp(): Promise<void> {
    const end = performance.now() + CATCHING_UP.mostMs;
    while (this.#pages().all >= CATCHING_UP.pages && this.foldSoon(1) && performance.now() < end) {
      await wait(CATCHING_UP.everyMs);
    }
  }

  /** Empties the log, which holds deleted words too. False while somebody reads an earlier state; nobody is waited for. */
  empty(): boolean {
    const { timeout } = this.#database.prepare("PRAGMA busy_timeout").get()!;
    this.#database.exec("PRAGMA busy_timeout = 0");
    try {
      return this.#database.prepare("PRAGMA wal_checkpoint(TRUNCATE)").get()?.["busy"] === 0;
    } finally {
      this.#database.exec(`PRAGMA busy_timeout = ${Number(timeout)}`);
    }
  }

  /** Ends the thread; its connection is closed when this returns. A later commit may start another. */
  stopThread(): void {
    const state = this.#state;
    this.#state = null;
    if (!state) return;
    const doing = Atomics.exchange(state, 0, LogThread.stopping);
    Atomics.notify(state, 0);
    if (doing === LogThread.folding) Atomics.wait(state, 0, LogThread.stopping, STOPPING_MS);
  }

  /** Ends the thread for good. */
  end(): void {
    this.#path = null;
    this.stopThread();
  }

  #pages(): { all: number; waiting: number } {
    try {
      const { log, checkpointed } = this.#database.prepare("PRAGMA wal_checkpoint(NOOP)").get()!;
      return { all: Number(log), waiting: Number(log) - Number(checkpointed) };
    } catch {
      // SQLite doesn't tell while this connection is in the middle of reading, or closed.
      return { all: 0, waiting: 0 };
    }
  }

  #startThread(path: string): void {
    const state = new Int32Array(new SharedArrayBuffer(4)).fill(LogThread.asked);
    this.#state = state;
    const giveUp = (error: unknown) => {
      if (this.#state !== state) return;
      console.warn("[store] commits fold the log in themselves from now on:", error);
      this.end();
    };
    try {
      const workerData: LogWorkerData = { path, state };
      new Worker(LOG_WORKER, { workerData, execArgv: [] }).on("error", giveUp).unref();
    } catch (error) {
      giveUp(error);
    }
  }
}

const LOG_WORKER = new URL("./log-worker.ts", import.meta.url);
