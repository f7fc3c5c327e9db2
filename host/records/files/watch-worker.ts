import { workerData } from "node:worker_threads";

/** The limit is 0 until the first task. */
export type WatchData = { limitMb: Int32Array; hostPid: number };

// Ends the reader process when it takes too much memory or its host has gone. A thread does it, because the
// reader itself may never return from a file.
const { limitMb, hostPid } = workerData as WatchData;

setInterval(() => {
  const limit = Atomics.load(limitMb, 0) * 2 ** 20;
  const isTooLarge = limit > 0 && process.memoryUsage.rss() > limit;
  if (isTooLarge || !isRunning(hostPid)) process.kill(process.pid, "SIGKILL");
}, 100);

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
