import type { SessionId, UiEvent } from "#harness";
import type { SessionManager } from "../manager/session-manager.ts";
import { jsonPieces } from "./json-pieces.ts";

/** How far a window may lag behind, its snapshot not counted, before it has to come back for a new one. */
const MAX_BACKLOG = 32 * 1024 * 1024;

type Pieces = Iterable<string> | AsyncIterable<string>;

export interface EventStreamOptions {
  /** The last revision up to which the window has seen everything. */
  from: number | undefined;
  /** Fires when the window has gone. */
  signal: AbortSignal;
  heartbeatMs: number;
}

/** Tells a window all that happens in a session, for as long as it listens. */
export async function eventStream(
  manager: SessionManager,
  sessionId: SessionId,
  { from, signal, heartbeatMs }: EventStreamOptions,
): Promise<Response> {
  const { readable, writable } = new TextEncoderStream();
  const writer = writable.getWriter();
  const waiting: { pieces: Pieces; size: number }[] = [];
  let backlog = 0;
  let isWriting = false;

  function send(pieces: Pieces, size = 0): void {
    waiting.push({ pieces, size });
    backlog += size;
    if (backlog > MAX_BACKLOG) end("the window fell behind");
    else if (!isWriting) write().catch(() => {});
  }

  /** With backpressure: the next piece is made once the window has taken this one. */
  async function write(): Promise<void> {
    isWriting = true;
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      for await (const piece of next.pieces) await writer.write(piece);
      backlog -= next.size;
    }
    isWriting = false;
  }

  const end = (reason: string) => void writer.abort(new Error(reason)).catch(() => {});
  const leave = () => end("the window has gone");

  send(["retry: 1000\n\n"]);
  const stop = await manager.subscribe(
    sessionId,
    (events) => {
      const [first] = events;
      if (first?.type === "snapshot") send(snapshotFrame(first));
      else {
        const text = framesOf(events);
        send([text], Buffer.byteLength(text));
      }
    },
    { from },
  );
  const heartbeat = setInterval(() => send([": ping\n\n"]), heartbeatMs).unref();
  signal.addEventListener("abort", leave);
  if (signal.aborted) leave();
  void writer.closed
    .catch(() => {})
    .finally(() => {
      stop();
      clearInterval(heartbeat);
      signal.removeEventListener("abort", leave);
    });

  return new Response(readable, {
    headers: {
      "content-type": "text/event-stream; charset=utf-8",
      "cache-control": "no-cache, no-transform",
      connection: "keep-alive",
      "x-accel-buffering": "no",
    },
  });
}

/** Only the last event of a step has an id: if the connection breaks earlier, the window gets the whole step again. */
function framesOf(events: readonly UiEvent[]): string {
  const last = events.length - 1;
  return events
    .map((event, index) => {
      const id = index === last && "revision" in event ? `id: ${event.revision}\n` : "";
      return `${id}event: ui\ndata: ${JSON.stringify(event)}\n\n`;
    })
    .join("");
}

async function* snapshotFrame(event: Extract<UiEvent, { type: "snapshot" }>): Pieces {
  yield `id: ${event.snapshot.revision}\nevent: ui\ndata: `;
  yield* jsonPieces(event);
  yield "\n\n";
}
