import { setTimeout as wait } from "node:timers/promises";
import { untilAborted } from "#threads";
import type { ModelCall, ModelCallResult } from "./call-model.ts";
import type { Model } from "./client.ts";

/** How long to wait after each refusal in a row. */
const WAITS_S = [10, 20, 40, 80, 160, 200];

export type Sleep = NonNullable<ModelCall["sleep"]>;

/** By its model, the call that waits until the vendor takes requests again. */
const waiting = new WeakMap<Model, Promise<unknown>>();

/**
 * Makes a call for a record, and after a rate limit makes it again. Only one call of a model waits and asks,
 * and all others stand behind it: vendors count what they refuse, so calls that come back together are
 * refused together. An aborted wait ends at once, and the call then tells of it.
 */
export async function pastRateLimit(
  model: Model,
  signal: AbortSignal,
  call: () => Promise<ModelCallResult>,
  sleep: Sleep = (ms) => wait(ms, undefined, { signal }),
): Promise<ModelCallResult> {
  for (;;) {
    while (!signal.aborted && waiting.has(model)) {
      await untilAborted(waiting.get(model)!, signal).catch(() => {});
    }
    const result = await call();
    if (!isLimited(result)) return result;
    if (waiting.has(model)) continue;

    const answer = askAgain(result);
    waiting.set(model, answer);
    try {
      return await answer;
    } finally {
      waiting.delete(model);
    }
  }

  async function askAgain(refused: ModelCallResult): Promise<ModelCallResult> {
    let result = refused;
    for (const seconds of WAITS_S) {
      const wanted = Math.min(result.retryAfterS ?? 0, WAITS_S.at(-1)!);
      await sleep(Math.max(seconds, wanted) * 1000, signal).catch(() => {});
      result = await call();
      if (!isLimited(result)) break;
    }
    return result;
  }
}

const isLimited = ({ error }: ModelCallResult): boolean =>
  error?.category === "rate_limit" && error.retryable;
