import { messageOf } from "#text";
import { startWorker, WorkerChannel } from "#threads";
import type { TaskRequest, Tasks } from "./backup-worker.ts";
import { BackupError, type BackupCode } from "./error.ts";

const SCRIPT = new URL("./backup-worker.ts", import.meta.url);

/** Copies, checks, hashes and packs in a worker thread: `await using thread = new BackupThread()`. */
export class BackupThread {
  readonly #channel = new WorkerChannel<TaskRequest, unknown>(
    () => startWorker(SCRIPT, {}),
    "backup_failed the thread ended",
  );

  /** Fails with a BackupError, whatever went wrong. */
  async ask<Name extends keyof Tasks>(
    name: Name,
    ...values: Parameters<Tasks[Name]>
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    try {
      return (await this.#channel.ask({ name, values })) as Awaited<ReturnType<Tasks[Name]>>;
    } catch (cause) {
      throw new BackupError(messageOf(cause).split(" ", 1)[0] as BackupCode, { cause });
    }
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.#channel.close();
  }
}
