import { Worker } from "node:worker_threads";
import type { ReaderRequest } from "./reader-process.ts";
import type { WatchData } from "./watch-worker.ts";

/**
 * The inside of a reader process: answers one task after the other. `send` hands over a portion and resolves
 * when the host has taken it in.
 */
export function serveTasks(
  perform: (task: never, send: (portion: object) => Promise<void>) => unknown,
): void {
  const limitMb = new Int32Array(new SharedArrayBuffer(4));
  const workerData: WatchData = { limitMb, hostPid: process.ppid };
  new Worker(new URL("./watch-worker.ts", import.meta.url), { workerData, execArgv: [] }).unref();

  process.on("message", (request: ReaderRequest<never>) => {
    if (request === "next") return;
    Atomics.store(limitMb, 0, request.memoryMb);
    // A failure ends the process, and the host refuses the file.
    void Promise.try(perform, request.task, sendPortion).then((result) =>
      process.send!({ result }),
    );
  });
}

function sendPortion(portion: object): Promise<void> {
  process.send!(portion);
  return new Promise((taken) => void process.once("message", () => taken()));
}
