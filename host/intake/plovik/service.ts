import { PlovikMeetingPackage, type PlovikOwner } from "#api";
import {
  boundedJson,
  DeliveryPage,
  discard,
  goneStatus,
  isRefusal,
  OwnerAnswer,
  Pair,
  pathStep,
  RemoteError,
} from "./protocol.ts";

const within = (ms: number, signal: AbortSignal) =>
  AbortSignal.any([signal, AbortSignal.timeout(ms)]);

const deliveryPath = (id: string) => `/desktop/deliveries/${pathStep(id, "Invalid delivery")}`;

type Call = { method?: string; body?: unknown; accept?: string; signal?: AbortSignal };

/** The requests to the service, all of which end with `signal`. None follows a redirect. */
export class PlovikService {
  readonly #endpoint: string;
  readonly #signal: AbortSignal;
  readonly #authorization: Record<string, string>;
  readonly #onRevoked: (() => void) | undefined;

  /** Without `access` it can only pair. */
  constructor(
    endpoint: string,
    signal: AbortSignal,
    access?: { token: string; onRevoked?: () => void },
  ) {
    this.#endpoint = endpoint;
    this.#signal = signal;
    this.#authorization = access ? { authorization: `Bearer ${access.token}` } : {};
    this.#onRevoked = access?.onRevoked;
  }

  async startPairing(body: Record<"deviceName" | "profileId" | "profileName", string>) {
    const invalid = "Invalid pairing response";
    const pair = Pair.parse(await this.#json("/desktop/pairings", { method: "POST", body }));
    pathStep(pair.pairingId, invalid);
    const hasEnd = !Number.isNaN(Date.parse(pair.expiresAt));
    if (!hasEnd || pair.qrPayload !== `plovik://pair?code=${pair.code}`) throw new Error(invalid);
    return pair;
  }

  /**
   * The answer is left for the caller to check: unlike a failed request, an invalid one
   * isn't worth another try.
   */
  claim({ pairingId, claimSecret }: Pair): Promise<unknown> {
    const path = `/desktop/pairings/${encodeURIComponent(pairingId)}/claim`;
    return this.#json(path, { method: "POST", body: { claimSecret } });
  }

  async owner(): Promise<PlovikOwner> {
    const response = await this.#connection("GET", 10_000);
    return OwnerAnswer.parse(await boundedJson(response, 16_384)).owner;
  }

  async revoke(): Promise<void> {
    const response = await this.#connection("DELETE", 15_000);
    await discard(response);
    if (!response.ok && !isRefusal(response.status)) throw new Error("Remote unlink failed");
  }

  async events(signal: AbortSignal): Promise<AsyncIterable<Uint8Array>> {
    const accept = "text/event-stream";
    const { headers, body } = await this.#request("/desktop/events", { accept, signal });
    if (!body || !headers.get("content-type")?.includes(accept)) throw new Error("Invalid SSE");
    return body as AsyncIterable<Uint8Array>;
  }

  async list(cursor: string | null | undefined) {
    const from = cursor ? `&cursor=${encodeURIComponent(cursor)}` : "";
    return DeliveryPage.parse(await this.#json(`/desktop/deliveries?limit=100${from}`));
  }

  async delivery(id: string): Promise<PlovikMeetingPackage> {
    const meeting = PlovikMeetingPackage.parse(await this.#json(deliveryPath(id)));
    if (meeting.deliveryId !== id) throw new Error("Invalid delivery");
    return meeting;
  }

  /** The service deletes the delivery. */
  async acknowledge(id: string): Promise<void> {
    try {
      await discard(await this.#request(`${deliveryPath(id)}/ack`, { method: "POST" }));
    } catch (error) {
      if (goneStatus(error) === null) throw error;
    }
  }

  #connection(method: string, limitMs: number): Promise<Response> {
    return fetch(`${this.#endpoint}/desktop/connection`, {
      method,
      headers: this.#authorization,
      redirect: "error",
      signal: within(limitMs, this.#signal),
    });
  }

  async #json(path: string, call?: Call): Promise<unknown> {
    return boundedJson(await this.#request(path, call));
  }

  async #request(path: string, call: Call = {}): Promise<Response> {
    const { method = "GET", body, accept, signal = within(30_000, this.#signal) } = call;
    const response = await fetch(this.#endpoint + path, {
      method,
      headers: {
        "content-type": "application/json",
        ...(accept && { accept }),
        ...this.#authorization,
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      redirect: "error",
      signal,
    });
    this.#signal.throwIfAborted();
    if (response.ok) return response;
    await discard(response);
    if (isRefusal(response.status)) this.#onRevoked?.();
    throw new RemoteError(response.status);
  }
}
