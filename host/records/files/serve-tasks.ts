import { Worker } from "node:worker_threads";
import { messageOf } from "#text";
import { joinHost, type WorkerAnswer } from "#threads";
import type { ReaderAnswer, ReaderRequest } from "./reader-process.ts";
import type { WatchData } from "./watch-worker.ts";

/** Yields a task's portions, each when the host has taken in the one before, and returns its result. */
type Perform<Task, Portion> = (task: Task) => AsyncGenerator<Portion, unknown>;

/** The inside of a reader process: answers one task after the other. */
export function serveTasks<Task, Portion>(perform: Perform<Task, Portion>): void {
  joinHost();
  const limitMb = new Int32Array(new SharedArrayBuffer(4));
  const workerData: WatchData = { limitMb, hostPid: process.ppid };
  new Worker(new URL("./watch-worker.ts", import.meta.url), { workerData, execArgv: [] }).unref();

  let steps: AsyncGenerator<Portion, unknown>;
  const send = (answer: WorkerAnswer<ReaderAnswer<Portion>>) => process.send!(answer);
  process.on("message", ({ id, ...request }: ReaderRequest<Task> & { id: number }) => {
    if ("task" in request) {
      Atomics.store(limitMb, 0, request.memoryMb);
      steps = perform(request.task);
    }
    steps.next().then(
      ({ done, value }) => send({ id, answer: done ? { result: value } : { portion: value } }),
      (error: unknown) => send({ id, error: messageOf(error) }),
    );
  });
}
