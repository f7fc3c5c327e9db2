import { parentPort } from "node:worker_threads";
import { createSqliteStore, openDatabase } from "#store";
import { messageOf } from "#text";
import type { WorkerAnswer } from "#threads";
import type { RecallQuestion } from "./recall-aside.ts";
import { runRecall, type RecallResult } from "./run-recall.ts";

// Runs beside the host, for libraries in which words are not found at once.
parentPort!.on("message", ({ id, ...question }: RecallQuestion & { id: number }) => {
  let message: WorkerAnswer<RecallResult>;
  try {
    message = { id, answer: answer(question) };
  } catch (error) {
    message = { id, error: messageOf(error) };
  }
  parentPort!.postMessage(message, []);
});

/**
 * The library is open only while a question is answered, so that whoever closes, moves or replaces the
 * file need not know of this thread.
 */
function answer({ library, environment, request, semantic }: RecallQuestion): RecallResult {
  const db = openDatabase(library.path, { readOnly: true });
  try {
    const store = createSqliteStore(library.userId, library.path, db);
    return store.transaction(() => runRecall({ ...environment, store }, request, semantic));
  } finally {
    db.close();
  }
}
