import { Worker } from "node:worker_threads";
import { DamagedFileError } from "#disk";

/** What a worker sends back for the request of this id. `isDamage`: the error names a damaged file. */
export type WorkerAnswer<Answer> = { id: number } & (
  | { answer: Answer }
  | { error: string; isDamage?: boolean }
);

/** What a channel needs of the thread or the process at its other end. */
export interface Peer {
  // oxlint-disable-next-line typescript/no-explicit-any -- each event has its own payload
  on(event: "message" | "error" | "exit", listener: (payload: any) => void): unknown;
  postMessage(message: object, transfer: []): unknown;
  ref(): void;
  unref(): void;
  terminate(): Promise<unknown>;
}

/** The failure of a request that the worker didn't live to answer. */
export class WorkerStopped extends Error {
  /** How the worker ended by itself: its exit code, or null when a signal ended a process. */
  readonly exitCode: number | null | undefined;

  constructor(message: string, exitCode?: number | null) {
    super(message);
    this.exitCode = exitCode;
  }
}

/** A small young generation makes garbage collection run often, for threads that read much and keep little. */
export function startWorker(script: string | URL, workerData: object): Worker {
  const resourceLimits = { maxYoungGenerationSizeMb: 4 };
  return new Worker(script, { workerData, resourceLimits, execArgv: [] });
}

/**
 * Asks a worker thread or a child process and gives each answer to who asked. The worker starts with the
 * first request, and again after it has ended by itself. While it is idle it doesn't keep the program running.
 */
export class WorkerChannel<Request extends object, Answer> {
  readonly #start: () => Peer;
  readonly #stopped: string;
  readonly #waiting = new Map<number, PromiseWithResolvers<Answer>>();
  #worker: Peer | undefined;
  #lastId = 0;
  readonly #idleMs: number | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  /** Settles when every worker that was told to end is gone. */
  #ended: Promise<unknown> = Promise.resolve();

  /**
   * `stopped` is the message of requests that the worker didn't live to answer. With `idleMs` the worker is
   * ended when it has had nothing to do for so long.
   */
  constructor(start: () => Peer, stopped: string, idleMs?: number) {
    this.#idleMs = idleMs;
    this.#start = start;
    this.#stopped = stopped;
  }

  ask(request: Request): Promise<Answer> {
    clearTimeout(this.#idleTimer);
    const worker = (this.#worker ??= this.#startWorker());
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<Answer>();
    this.#waiting.set(id, answer);
    worker.ref();
    worker.postMessage({ ...request, id }, []);
    return answer.promise;
  }

  /** Ends the worker; what it had not answered fails. */
  async close(): Promise<void> {
    const worker = this.#worker;
    this.#forget(worker);
    await (this.#ended = Promise.all([this.#ended, worker?.terminate()]).then(() => {}));
  }

  #startWorker(): Peer {
    const worker = this.#start();
    worker.on("message", (answer: WorkerAnswer<Answer>) => this.#settle(worker, answer));
    worker.on("error", () => this.#forget(worker));
    worker.on("exit", (code: number | null) => this.#forget(worker, code));
    return worker;
  }

  #settle(worker: Peer, answer: WorkerAnswer<Answer>): void {
    const asked = this.#waiting.get(answer.id);
    this.#waiting.delete(answer.id);
    if ("answer" in answer) asked?.resolve(answer.answer);
    else asked?.reject(new (answer.isDamage ? DamagedFileError : Error)(answer.error));
    if (this.#waiting.size > 0 || worker !== this.#worker) return;
    worker.unref();
    if (this.#idleMs) this.#idleTimer = setTimeout(() => void this.close(), this.#idleMs).unref();
  }

  #forget(worker: Peer | undefined, exitCode?: number | null): void {
    if (worker !== this.#worker) return;
    this.#worker = undefined;
    clearTimeout(this.#idleTimer);
    for (const { reject } of this.#waiting.values())
      reject(new WorkerStopped(this.#stopped, exitCode));
    this.#waiting.clear();
  }
}
