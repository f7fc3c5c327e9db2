import type { UiEvent } from "#harness";

type Delta = Extract<UiEvent, { type: "delta" }>;
const SCREEN_FRAME = 16;

/** Passes events on in their order; the pieces of a streaming text are batched, one batch per screen frame. */
export function joinDeltas(onEvent: (event: UiEvent) => void) {
  let waiting: Delta[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    const deltas = waiting;
    waiting = [];
    for (const delta of deltas) onEvent(delta);
  }

  return {
    push(event: UiEvent): void {
      if (event.type !== "delta") {
        flush();
        onEvent(event);
        return;
      }
      const last = waiting.at(-1);
      if (last?.itemId === event.itemId && last.field === event.field) {
        waiting[waiting.length - 1] = { ...event, delta: last.delta + event.delta };
      } else waiting.push(event);
      timer ??= setTimeout(flush, SCREEN_FRAME);
    },
    flush,
    /** Drops what was not passed on yet. */
    stop(): void {
      waiting = [];
      clearTimeout(timer);
    },
  };
}
