import { parentPort, workerData } from "node:worker_threads";
import { DamagedFileError } from "#disk";
import { setLocaleResolver } from "#language";
import { createSqliteStore, openDatabase, type SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import type { Questions, ReadingRequest, ReadingWorkerData } from "./reading-thread.ts";
import type { WorkerAnswer } from "./worker-channel.ts";

const { script, userId, path } = workerData as ReadingWorkerData;
const { questions } = (await import(script)) as { questions: Questions };

let library: SqliteStoreImpl | undefined;

parentPort!.on("message", (request: ReadingRequest & { id: number }) => {
  const { id, name, values, locale, offset } = request;
  try {
    setLocaleResolver(() => locale);
    // The user has travelled. A thread keeps its first time zone until this variable changes, or is deleted again.
    if (new Date().getTimezoneOffset() !== offset) delete process.env["TZ"];
    const store = (library ??= openLibrary());
    const answer = store.transaction(() => questions[name]!(store, ...(values as never[])));
    send({ id, answer }, ownBuffer(answer));
  } catch (error) {
    send({ id, error: messageOf(error), isDamage: error instanceof DamagedFileError });
  }
});

/** Between questions the connection holds no transaction, so it never keeps the write-ahead log from being reset. */
function openLibrary(): SqliteStoreImpl {
  const db = openDatabase(path, { readOnly: true });
  db.exec("PRAGMA busy_timeout = 5000; PRAGMA cache_size = -16000");
  return createSqliteStore(userId, path, db);
}

function send(message: WorkerAnswer<unknown>, transfer: ArrayBuffer[] = []): void {
  parentPort!.postMessage(message, transfer);
}

/** An answer that is only bytes is transferred, not copied; the question must not use them afterwards. */
function ownBuffer(answer: unknown): ArrayBuffer[] {
  const isWhole = answer instanceof Uint8Array && answer.byteLength === answer.buffer.byteLength;
  return isWhole ? [answer.buffer as ArrayBuffer] : [];
}
