import type { AgentEngine } from "#engine";
import type { SqliteStoreImpl } from "#store";
import { previewSemanticHierarchy } from "../topics-thread.ts";
import { reconcileHierarchyAfterIngest } from "./job.ts";
import { isSemanticHierarchyRunning, workOf } from "./work.ts";

export type MaintenanceOptions = {
  /** Null while no model can be used. */
  getEngine: () => Promise<AgentEngine | null>;
  /** From the end of one look to the next; six hours. */
  intervalMs?: number;
  /** Until the first look, and until the one after a deletion; thirty seconds. */
  initialDelayMs?: number;
};

/** The longest delay that a timer takes, in milliseconds. */
const LONGEST = 2 ** 31 - 1;

/**
 * Looks now and then whether topics are due although no record has come: a group may have stayed together for
 * long enough by now. It ends with the library, or with the returned function.
 */
export function startGraphMaintenance(
  store: SqliteStoreImpl,
  { getEngine, intervalMs = 6 * 3_600_000, initialDelayMs = 30_000 }: MaintenanceOptions,
): () => void {
  if (!isDelay(intervalMs, 1) || !isDelay(initialDelayMs, 0)) {
    throw new RangeError("无效的图谱维护周期");
  }
  const stopping = new AbortController();
  const { signal } = stopping;
  const isFree = () =>
    !signal.aborted && workOf(store).holds === 0 && !isSemanticHierarchyRunning(store);

  async function look(): Promise<void> {
    const engine = await getEngine();
    if (!engine || !isFree()) return;
    const { stale } = await previewSemanticHierarchy(store);
    if (stale && isFree()) await reconcileHierarchyAfterIngest(store, { engine }, { signal });
  }

  let isLooking = false;
  let delay = initialDelayMs;
  async function tick(): Promise<void> {
    isLooking = true;
    const pause = delay;
    delay = intervalMs;
    // Exponential backoff, for example while the sentence model is missing.
    await look().catch(() => (delay = Math.min(delay, 2 * pause + 1)));
    isLooking = false;
    if (!signal.aborted) timer = next();
  }

  const next = () => setTimeout(() => void tick(), delay).unref();
  let timer = next();
  workOf(store).lookSoon = () => {
    delay = initialDelayMs;
    if (isLooking || signal.aborted) return;
    clearTimeout(timer);
    timer = next();
  };
  function stop(): void {
    stopping.abort();
    clearTimeout(timer);
  }
  store.onClose(stop);
  return stop;
}

function isDelay(ms: number, least: number): boolean {
  return ms >= least && ms <= LONGEST;
}
