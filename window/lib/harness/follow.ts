import { UiEvent } from "#harness";
import { httpError } from "./errors.ts";
import { SseParser, type Frame } from "./event-frames.ts";
import { joinDeltas } from "./join-deltas.ts";

export interface FollowOptions {
  onEvent: (event: UiEvent) => void;
  /** Told of every broken connection and unreadable event; following goes on. */
  onError?: ((error: unknown) => void) | undefined;
  /** Told whenever a connection is accepted: a quiet chat sends no event after it. */
  onOpen?: (() => void) | undefined;
  /** The revision up to which everything is known already. */
  from?: number | undefined;
  signal?: AbortSignal | undefined;
  maxBackoffMs?: number | undefined;
}

const FIRST_WAIT = 250;

/** Follows an event stream, and connects again whenever it breaks, until the returned function is called. */
export function follow(
  connect: (from: number | undefined, signal: AbortSignal) => Promise<Response>,
  { onEvent, onError, onOpen, from, signal: outer, maxBackoffMs = 5000 }: FollowOptions,
): () => void {
  const stop = new AbortController();
  const signal = outer ? AbortSignal.any([stop.signal, outer]) : stop.signal;
  const events = joinDeltas(onEvent);
  signal.addEventListener("abort", () => events.stop());
  let position = from;
  const firstWait = Math.min(FIRST_WAIT, maxBackoffMs);
  let wait = firstWait;

  function take({ id, data }: Frame): void {
    // An empty id is no position either.
    if (id && Number.isFinite(Number(id))) position = Number(id);
    if (data === "") return;
    const event = UiEvent.safeParse(JSON.parse(data));
    if (event.success) events.push(event.data);
    else onError?.(event.error);
  }

  async function listen(): Promise<void> {
    const response = await connect(position, signal);
    if (!response.ok || !response.body)
      throw await httpError(response, { 404: "SESSION_NOT_FOUND" });
    wait = firstWait;
    onOpen?.();
    const parser = new SseParser();
    const decoder = new TextDecoder();
    const reader = response.body.getReader();
    try {
      for (;;) {
        const { done, value } = await reader.read();
        if (done || signal.aborted) return;
        for (const frame of parser.push(decoder.decode(value, { stream: true }))) take(frame);
      }
    } finally {
      reader.cancel().catch(() => {});
    }
  }

  async function run(): Promise<void> {
    while (!signal.aborted) {
      try {
        await listen();
      } catch (error) {
        if (!signal.aborted) onError?.(error);
      }
      if (signal.aborted) return;
      events.flush();
      await pause(wait, signal);
      wait = Math.min(wait * 2, maxBackoffMs);
    }
  }
  void run();
  return () => stop.abort();
}

/** Ends early when the signal fires. */
const pause = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal.addEventListener("abort", end);
  });
