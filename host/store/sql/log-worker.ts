// Folds a library's log into its file whenever it is asked, and ends when nobody has asked for a while.
import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { workerData } from "node:worker_threads";
import { LogThread, type LogWorkerData } from "./write-log.ts";

const IDLE_MS = 3000;

const { path, state } = workerData as LogWorkerData;
const change = (from: number, to: number) => Atomics.compareExchange(state, 0, from, to) === from;

/** Passes follow each other until one finds nothing that was written during the pass before it. */
function fold(): void {
  // A library that was removed meanwhile must not be created anew.
  using database = new DatabaseSync(new URL("?mode=rw", pathToFileURL(path)));
  const pass = database.prepare("PRAGMA wal_checkpoint(PASSIVE)");
  let folded = 0;
  while (Atomics.load(state, 0) === LogThread.folding) {
    const now = Number(pass.get()!.checkpointed);
    if (now <= folded) return;
    folded = now;
  }
}

try {
  while (change(LogThread.asked, LogThread.folding)) {
    fold();
    if (!change(LogThread.folding, LogThread.idle)) break;
    Atomics.wait(state, 0, LogThread.idle, IDLE_MS);
    change(LogThread.idle, LogThread.gone);
  }
} finally {
  Atomics.store(state, 0, LogThread.gone);
  Atomics.notify(state, 0);
}
