import { Store } from "#window/lib";

/** The time after which the first screen has had the processor to itself for long enough. */
const SETTLE_MS = 1000;

/** Whether the first screen stands, so that work for later may begin. */
export const isSettled = new Store(false);

export function settleSoon(then: () => void): void {
  setTimeout(() => {
    isSettled.set(true);
    then();
  }, SETTLE_MS);
}
