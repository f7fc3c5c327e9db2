import { SHARE_ENV, Worker } from "node:worker_threads";
import { currentLocale, type Locale } from "#language";
import type { SqliteStoreImpl } from "#store";
import { WorkerChannel } from "./worker-channel.ts";

/**
 * What a room's `*-worker.ts` exports as `questions`. Each is synchronous and only reads; its arguments and
 * its answer are plain values. Of an error only the message reaches the host.
 */
export type Questions = Record<string, (store: SqliteStoreImpl, ...values: never[]) => unknown>;

export type ReadingWorkerData = { script: string; userId: string; path: string };
export type ReadingRequest = {
  name: string;
  values: unknown[];
  locale: Locale;
  /** How far the host's time is from that of Greenwich now, in minutes. */
  offset: number;
};

/** What a question takes after the store. */
export type ValuesOf<Question> = Question extends (store: never, ...values: infer Values) => unknown
  ? Values
  : never;

/** The library was cleared, rebuilt or closed before the question had its answer. Nothing went wrong. */
export class ReadingEndedError extends Error {
  override readonly name = "ReadingEndedError";

  constructor() {
    super(STOPPED);
  }
}

/**
 * Answers questions that read much of a library without holding the event loop. Each library gets a thread
 * with a connection of its own. The thread starts with the first question and ends with the library or with
 * `store.readers.end()`, which also fails the questions that it has not answered yet.
 *
 *     const thread = new ReadingThread<typeof questions>(new URL("./my-worker.ts", import.meta.url));
 *     const answer = await thread.ask(store, "count", filter);
 */
export class ReadingThread<Known extends Questions> {
  readonly #script: URL;
  readonly #idleMs: number | undefined;
  readonly #channels = new WeakMap<SqliteStoreImpl, WorkerChannel<ReadingRequest, unknown>>();

  /** With `idleMs` a thread also ends when it has had no question for so long, and gives its memory back. */
  constructor(script: URL, { idleMs }: { idleMs?: number } = {}) {
    this.#script = script;
    this.#idleMs = idleMs;
  }

  /** The question sees one state of the library, with everything committed so far, in the caller's language. */
  async ask<Name extends keyof Known & string>(
    store: SqliteStoreImpl,
    name: Name,
    ...values: ValuesOf<Known[Name]>
  ): Promise<ReturnType<Known[Name]>> {
    const offset = new Date().getTimezoneOffset();
    // No second connection reaches a library that lives in memory.
    const answer =
      store.path === ":memory:"
        ? this.#answerHere(store, name, values)
        : this.#askThread(store, { name, values, locale: currentLocale(), offset });
    return (await answer) as ReturnType<Known[Name]>;
  }

  /** Whether the library's thread is running, with what its questions may have kept from earlier ones. */
  isRunning(store: SqliteStoreImpl): boolean {
    return this.#channels.has(store);
  }

  async #answerHere(store: SqliteStoreImpl, name: string, values: unknown[]): Promise<unknown> {
    const { questions } = (await import(this.#script.href)) as { questions: Questions };
    return questions[name]!(store, ...(values as never[]));
  }

  #askThread(store: SqliteStoreImpl, request: ReadingRequest): Promise<unknown> {
    const channel = this.#channelOf(store);
    return channel.ask(request).catch((error: unknown) => {
      // A thread that has crashed keeps its channel.
      throw this.#channels.get(store) === channel ? error : new ReadingEndedError();
    });
  }

  #channelOf(store: SqliteStoreImpl): WorkerChannel<ReadingRequest, unknown> {
    if (store.isClosed) throw new ReadingEndedError();
    const known = this.#channels.get(store);
    if (known) return known;

    const { userId, path } = store;
    const workerData: ReadingWorkerData = { script: this.#script.href, userId, path };
    const start = () => new Worker(READING_WORKER, { workerData, execArgv: [], env: SHARE_ENV });
    const channel = new WorkerChannel<ReadingRequest, unknown>(start, STOPPED, this.#idleMs);
    const end = (): Promise<void> => {
      this.#channels.delete(store);
      forgetReader();
      forgetClose();
      return channel.close();
    };
    const forgetReader = store.readers.add(end);
    const forgetClose = store.onClose(() => void end());
    this.#channels.set(store, channel);
    return channel;
  }
}

const READING_WORKER = new URL("./reading-worker.ts", import.meta.url);
/** The error of a question whose thread ended before it had answered. */
const STOPPED = "reading_thread_stopped";
