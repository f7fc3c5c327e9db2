import { Store } from "#window/lib";

/** How long the first screen has the processor to itself. */
const SETTLE_MS = 1000;

/** Whether the first screen is complete, so that deferred work may begin. */
export const isSettled = new Store(false);

/** Tells bench/first-content.ts that the next paint shows the first screen. */
export function markFirstScreen(): void {
  performance.mark("first screen");
}

export function settleSoon(...later: { preload: () => Promise<void> }[]): void {
  setTimeout(() => {
    isSettled.set(true);
    for (const part of later) part.preload().catch(() => {}); // It is fetched again when it is shown.
  }, SETTLE_MS);
}
