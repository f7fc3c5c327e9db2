// The messages of the Plovik delivery service, and the limits within which they are read.
import { z } from "zod";
import { PlovikOwner } from "#api";

export const Pair = z.object({
  pairingId: z.string(),
  code: z.string(),
  claimSecret: z.string(),
  expiresAt: z.string(),
  qrPayload: z.string(),
});
export type Pair = z.infer<typeof Pair>;

export const Claim = z.object({
  status: z.enum(["pending", "claimed"]),
  connectionId: z.string().optional(),
  accessToken: z.string().optional(),
});

export const OwnerAnswer = z.object({ owner: PlovikOwner });

export const DeliveryPage = z.object({
  items: z.array(z.object({ id: z.string() })).max(100),
  nextCursor: z.string().nullish(),
});

export const MAX_PENDING_ACKS = 10_000;

/** A pairing as the credential store keeps it. */
export const Stored = z.object({
  version: z.literal(1),
  endpoint: z.string(),
  profileId: z.string(),
  connectionId: z.string(),
  accessToken: z.string(),
  /** Deliveries that are safe here, of which the service has not heard yet. */
  pendingAcks: z.array(z.string()).max(MAX_PENDING_ACKS),
});
export type Stored = z.infer<typeof Stored>;

export class RemoteError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`Plovik HTTP ${status}`);
    this.status = status;
  }
}

/** The status with which the service says that it no longer has a delivery; null for other failures. */
export function goneStatus(error: unknown): number | null {
  return error instanceof RemoteError && [404, 410].includes(error.status) ? error.status : null;
}

export const isRefusal = (status: number) => status === 401 || status === 403;

const CODES = new Map([
  ["Response failed", "response_failed"],
  ["Response too large", "size_limit"],
  ["Invalid delivery", "invalid_delivery"],
  ["Import not durable", "not_durable"],
  ["Invalid SSE", "invalid_sse"],
  ["SSE frame too large", "sse_frame_limit"],
  ["TimeoutError", "timeout"],
  ["AbortError", "aborted"],
]);

/** A failure as a short code: its own text could hold an address, a token or words of a meeting. */
export function safeFailure(error: unknown): string {
  if (error instanceof RemoteError) return `http_${error.status}`;
  if (error instanceof z.ZodError) return "invalid_schema";
  const code = error instanceof Error && (CODES.get(error.message) ?? CODES.get(error.name));
  return code || "request_or_storage_failed";
}

export function note(...words: string[]): void {
  console.warn("[plovik-connector]", ...words);
}

/** An id as a segment of a path. "." and ".." aren't encoded, and would lead the token to another route. */
export function pathStep(id: string, refusal: string): string {
  if (["", ".", ".."].includes(id)) throw new Error(refusal);
  return encodeURIComponent(id);
}

export async function discard(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => {});
}

export async function boundedJson(response: Response, max = 16 * 2 ** 20): Promise<unknown> {
  if (!response.ok || !response.body) {
    await discard(response);
    throw new Error("Response failed");
  }
  if (Number(response.headers.get("content-length")) > max) {
    await discard(response);
    throw new Error("Response too large");
  }
  const parts: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the body.
  for await (const part of response.body as AsyncIterable<Uint8Array>) {
    size += part.length;
    if (size > max) throw new Error("Response too large");
    parts.push(part);
  }
  return JSON.parse(new TextDecoder().decode(Buffer.concat(parts)));
}

const MAX_FRAME = 65_536;

/** Finds the events in a stream's text, wherever its pieces are cut. */
export class SSEParser {
  #rest = "";
  #name = "";
  #data: string | null = null;

  push(text: string): { event: string; data: string }[] {
    const lines = (this.#rest + text).split("\n");
    this.#rest = lines.pop()!;
    const events = [];
    for (const line of lines.map((one) => one.replace(/\r$/, ""))) {
      const [, field, value = ""] = /^(event|data): ?(.*)$/s.exec(line) ?? [];
      if (field === "event") this.#name = value;
      if (field === "data") this.#data = this.#data === null ? value : `${this.#data}\n${value}`;
      if ((this.#data?.length ?? 0) > MAX_FRAME) throw new Error("SSE frame too large");
      if (line) continue;
      if (this.#data !== null) events.push({ event: this.#name || "message", data: this.#data });
      this.#name = "";
      this.#data = null;
    }
    if (this.#rest.length > MAX_FRAME) throw new Error("SSE frame too large");
    return events;
  }
}
