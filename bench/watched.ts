import { setImmediate } from "node:timers/promises";

/** Does some work, and tells how long it took and for how long nothing else could happen meanwhile. */
export async function watched<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  let longest = 0;
  let last = performance.now();
  const tick = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(tick, 0);
  await setImmediate();
  [longest, last] = [0, performance.now()];
  const start = last;
  const result = await work();
  tick();
  clearInterval(timer);
  const ms = (performance.now() - start).toFixed(1);
  console.log(`${name}: ${ms} ms, event loop held for at most ${longest.toFixed(1)} ms`);
  return result;
}
