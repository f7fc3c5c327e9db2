import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Does some work, and tells how long it took and for how long nothing else could happen meanwhile. */
export async function watched<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  let result!: Result;
  let ms = 0;
  const hold = await longestHold(async () => {
    const start = performance.now();
    result = await work();
    ms = performance.now() - start;
  });
  console.log(`${name}: ${ms.toFixed(1)} ms, ${hold}`);
  return result;
}

/** The longest time for which some work held the event loop, in words. */
export async function longestHold(work: () => Promise<unknown>): Promise<string> {
  const { longest } = await holdsDuring(work);
  return `event loop held for at most ${longest.clock.toFixed(1)} ms (processor: ${longest.own.toFixed(1)})`;
}

/**
 * How long some work took, its longest hold of the event loop and how many were above 50 ms. Times are by
 * the clock, and by the thread's own processor time, which other programs on the computer don't lengthen.
 */
export async function holdsDuring(work: () => Promise<unknown>) {
  await setImmediate();
  const longest = { clock: 0, own: 0 };
  const start = now();
  let [last, tooLong] = [start, 0];
  const tick = () => {
    const next = now();
    longest.clock = Math.max(longest.clock, next.clock - last.clock);
    longest.own = Math.max(longest.own, next.own - last.own);
    if (next.clock - last.clock > 50) tooLong++;
    last = next;
  };
  const timer = setInterval(tick, 0);
  await work().finally(() => clearInterval(timer));
  tick();
  return {
    total: { clock: last.clock - start.clock, own: last.own - start.own },
    longest,
    tooLong,
  };
}

/** Frees what a yardstick left behind, so that collecting it doesn't count against what is measured next. */
export function collectGarbage(): void {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc()");
}

function now(): { clock: number; own: number } {
  const { user, system } = process.threadCpuUsage();
  return { clock: performance.now(), own: (user + system) / 1000 };
}
