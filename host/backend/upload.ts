import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { Readable } from "node:stream";
import type { UploadTarget } from "#api";
import { noAnswer } from "./client.ts";

/** An upload is given up when no byte has moved for two minutes. */
const STALL_MS = 120_000;

/**
 * Streams a recording to its target, and resolves to the status of the answer. Not by `fetch`, which
 * would cut off every upload that takes more than five minutes.
 */
export function upload(
  { url, method, headers }: UploadTarget,
  bytes: Blob,
  signal?: AbortSignal,
  stallMs = STALL_MS,
): Promise<number> {
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  const send = new URL(url).protocol === "https:" ? requestHttps : requestHttp;
  const request = send(url, {
    method,
    headers: { ...headers, "content-length": bytes.size },
    agent: false,
    timeout: stallMs,
    signal,
  });
  request.on("response", ({ statusCode = 0 }) => resolve(statusCode));
  request.on("timeout", () => reject(noAnswer("The upload stalled")));
  request.on("error", (error) => reject(noAnswer(error)));
  // A recording that can't be read is no fault of the network: trying again would never end.
  const recording = Readable.from(bytes.stream(), { objectMode: false }).on("error", reject);
  recording.pipe(request);
  return promise.finally(() => {
    recording.destroy();
    request.destroy();
  });
}
