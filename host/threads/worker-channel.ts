import { Worker } from "node:worker_threads";

/** What a worker sends back for the request of this id. */
export type WorkerAnswer<Answer> = { id: number } & ({ answer: Answer } | { error: string });

/** Starts a thread that reads much and keeps little: what it is done with leaves its memory soon. */
export function startWorker(script: string | URL, workerData: object): Worker {
  const resourceLimits = { maxYoungGenerationSizeMb: 4 };
  return new Worker(script, { workerData, resourceLimits, execArgv: [] });
}

/**
 * Asks a worker thread and gives each answer to who asked. The worker starts with the first request, and
 * again after it has ended by itself. While it is idle it doesn't keep the program running.
 */
export class WorkerChannel<Request extends object, Answer> {
  readonly #start: () => Worker;
  readonly #stopped: string;
  readonly #waiting = new Map<number, PromiseWithResolvers<Answer>>();
  #worker: Worker | undefined;
  #lastId = 0;

  /** `stopped` is the error of requests that the worker didn't live to answer. */
  constructor(start: () => Worker, stopped: string) {
    this.#start = start;
    this.#stopped = stopped;
  }

  ask(request: Request): Promise<Answer> {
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
    await worker?.terminate();
  }

  #startWorker(): Worker {
    const worker = this.#start();
    worker.on("message", (answer: WorkerAnswer<Answer>) => this.#settle(worker, answer));
    worker.on("error", () => this.#forget(worker));
    worker.on("exit", () => this.#forget(worker));
    return worker;
  }

  #settle(worker: Worker, answer: WorkerAnswer<Answer>): void {
    const asked = this.#waiting.get(answer.id);
    this.#waiting.delete(answer.id);
    if ("answer" in answer) asked?.resolve(answer.answer);
    else asked?.reject(new Error(answer.error));
    if (this.#waiting.size === 0) worker.unref();
  }

  #forget(worker: Worker | undefined): void {
    if (worker !== this.#worker) return;
    this.#worker = undefined;
    for (const { reject } of this.#waiting.values()) reject(new Error(this.#stopped));
    this.#waiting.clear();
  }
}
