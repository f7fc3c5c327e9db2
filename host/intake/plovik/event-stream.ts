import { setTimeout as wait } from "node:timers/promises";
import type { TIMES } from "./options.ts";
import { note, safeFailure, SSEParser } from "./protocol.ts";
import type { PlovikService } from "./service.ts";

const LONGEST_WAIT_MS = 60_000;
/** When a stream ends normally after this long, the backoff starts over. */
const SOUND_AFTER_MS = 60_000;

interface Listener {
  service: PlovikService;
  signal: AbortSignal;
  times: typeof TIMES;
  onState: (state: "connected" | "retrying") => void;
  /** Also when the stream has opened: nobody tells what came while it was closed. */
  onDeliveries: () => void;
}

/** Keeps the service's event stream open; fails when the signal fires, and only then. */
export async function followEvents(listener: Listener): Promise<never> {
  const { signal, times, onState } = listener;
  for (let attempt = 0; ; attempt++) {
    try {
      if ((await listen(listener)) > SOUND_AFTER_MS) attempt = 0;
    } catch (error) {
      if (!signal.aborted) note(`events:${safeFailure(error)}`);
    }
    signal.throwIfAborted();
    onState("retrying");
    const ceiling = Math.min(LONGEST_WAIT_MS, times.retryBaseMs * 2 ** Math.min(attempt, 6));
    await wait(ceiling * (0.5 + 0.5 * Math.random()), null, { signal });
  }
}

/** Answers how long the stream was open. */
async function listen(listener: Listener): Promise<number> {
  const { service, signal, times, onState, onDeliveries } = listener;
  const attempt = new AbortController();
  const watchdog = setTimeout(() => attempt.abort(), times.heartbeatMs);
  try {
    const stream = await service.events(AbortSignal.any([signal, attempt.signal]));
    signal.throwIfAborted();
    onState("connected");
    onDeliveries();
    const openedAt = Date.now();
    const decoder = new TextDecoder();
    const parser = new SSEParser();
    for await (const bytes of stream) {
      watchdog.refresh();
      const events = parser.push(decoder.decode(bytes, { stream: true }));
      if (events.some(({ event }) => event === "deliveries.available")) onDeliveries();
    }
    return Date.now() - openedAt;
  } finally {
    clearTimeout(watchdog);
    attempt.abort();
  }
}
