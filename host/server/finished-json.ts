import { setImmediate } from "node:timers/promises";
import { notFound } from "./http-error.ts";

/** Handing over the megabytes of a large graph at once would hold the event loop. */
const PIECE_BYTES = 256 * 1024;

/** Passes on the JSON that a reading thread has made; where it found nothing, the request is refused. */
export async function finishedJson(
  answer: Promise<Uint8Array<ArrayBuffer> | null>,
  refusal: () => Error = notFound,
): Promise<Response> {
  const bytes = await answer;
  if (!bytes) throw refusal();
  const body = bytes.length > PIECE_BYTES ? ReadableStream.from(inPieces(bytes)) : bytes;
  return new Response(body, { headers: { "content-type": "application/json" } });
}

async function* inPieces(bytes: Uint8Array<ArrayBuffer>): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
    yield bytes.subarray(at, at + PIECE_BYTES);
    await setImmediate();
  }
}
