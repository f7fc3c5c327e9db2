import { notFound } from "./http-error.ts";

/** Passes on the JSON that a reading thread has made; where it found nothing, the request is refused. */
export async function finishedJson(
  answer: Promise<Uint8Array<ArrayBuffer> | null>,
  refusal: () => Error = notFound,
): Promise<Response> {
  const bytes = await answer;
  if (!bytes) throw refusal();
  return new Response(bytes, { headers: { "content-type": "application/json" } });
}
