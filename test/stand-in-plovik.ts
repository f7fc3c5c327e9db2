import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Meeting } from "./samples/meetings.ts";

/** What a connector needs to talk to this service, and to waste no time. */
export const QUICK = { allowLoopbackHttp: true, claimMs: 30, retryBaseMs: 10 };

const STEPS = {
  pair: /^POST \/v1\/desktop\/pairings$/,
  claim: /^POST \/v1\/desktop\/pairings\/([^/]+)\/claim$/,
  owner: /^GET \/v1\/desktop\/connection$/,
  revoke: /^DELETE \/v1\/desktop\/connection$/,
  events: /^GET \/v1\/desktop\/events$/,
  list: /^GET \/v1\/desktop\/deliveries$/,
  fetch: /^GET \/v1\/desktop\/deliveries\/([^/]+)$/,
  ack: /^POST \/v1\/desktop\/deliveries\/([^/]+)\/ack$/,
};
type Step = keyof typeof STEPS;

/** Fewer than asked for, so that a few deliveries take several pages. */
const PAGE = 2;

/** The Plovik delivery service on this computer. It forgets a delivery that is acknowledged. */
export class StandInPlovik {
  /** What waits, by id. */
  readonly deliveries = new Map<string, { sequence: string }>();
  readonly requests: { step: Step | "unknown"; id: string }[] = [];
  /** The status to answer in place of the real answer, if any. */
  fault: (step: Step, id: string) => number | undefined = () => undefined;
  /** Of the connection; null: there is none, or it is revoked. */
  token: string | null = null;
  /** What the last pairing said of its computer and profile. */
  device: unknown;
  codeLifeMs = 300_000;
  readonly #server = createServer((request, response) => void this.#answer(request, response));
  readonly #streams = new Set<ServerResponse>();
  #sequence = 8;
  #isScanned = false;

  static async start(): Promise<StandInPlovik> {
    const service = new StandInPlovik();
    await once(service.#server.listen(0, "127.0.0.1"), "listening");
    return service;
  }

  get endpoint(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/v1`;
  }

  /** The ids with which a step was asked for. */
  asked(step: Step | "unknown"): string[] {
    return this.requests.filter((one) => one.step === step).map(({ id }) => id);
  }

  /** The user confirms on the phone. */
  scan(): void {
    this.#isScanned = true;
  }

  /** Lets a delivery wait, and tells nobody. */
  hold(meeting: Meeting, deliveryId: string = randomUUID()): string {
    const delivery = { ...meeting, deliveryId, sequence: String(++this.#sequence) };
    this.deliveries.set(deliveryId, delivery);
    return deliveryId;
  }

  announce(): void {
    for (const stream of this.#streams) stream.write("event: deliveries.available\ndata: {}\n\n");
  }

  deliver(meeting: Meeting, deliveryId?: string): string {
    const id = this.hold(meeting, deliveryId);
    this.announce();
    return id;
  }

  dropStreams(): void {
    for (const stream of this.#streams) stream.destroy();
  }

  async close(): Promise<void> {
    this.#server.close().closeAllConnections();
    await once(this.#server, "close");
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url!, this.endpoint);
    const line = `${request.method} ${pathname}`;
    const step = (Object.keys(STEPS) as Step[]).find((name) => STEPS[name].test(line));
    const id = step ? decodeURIComponent(STEPS[step].exec(line)![1] ?? "") : line;
    const body = Buffer.concat(await request.toArray()).toString();
    this.requests.push({ step: step ?? "unknown", id });
    const end = (status: number, answer: unknown = {}) =>
      void response.writeHead(status, { location: "/elsewhere" }).end(JSON.stringify(answer));

    const fault = step ? this.fault(step, id) : 404;
    if (fault) return end(fault);
    if (step === "pair") {
      this.device = JSON.parse(body);
      const code = "K7Q2-M9XD";
      const expiresAt = new Date(Date.now() + this.codeLifeMs);
      const qrPayload = `plovik://pair?code=${code}`;
      return end(200, { pairingId: "pairing/1", claimSecret: "s3", code, expiresAt, qrPayload });
    }
    if (step === "claim") {
      if (id !== "pairing/1" || body !== '{"claimSecret":"s3"}') return end(403);
      if (!this.#isScanned) return end(200, { status: "pending" });
      this.#isScanned = false;
      this.token = `token-${randomUUID()}`;
      return end(200, { status: "claimed", connectionId: "c1", accessToken: this.token });
    }
    if (!this.token || request.headers.authorization !== `Bearer ${this.token}`) return end(401);
    if (step === "owner")
      return end(200, { owner: { nickname: "Mei", maskedPhone: "+86 138****0042" } });
    if (step === "revoke") {
      this.token = null;
      return end(200);
    }
    if (step === "events") {
      response.writeHead(200, { "content-type": "text/event-stream" }).write(": open\n\n");
      return void this.#streams.add(response.once("close", () => this.#streams.delete(response)));
    }
    if (step === "list") {
      const after = Number(searchParams.get("cursor"));
      const rest = [...this.deliveries].filter(([, { sequence }]) => Number(sequence) > after);
      const items = rest.slice(0, PAGE).map(([one]) => ({ id: one }));
      const nextCursor = rest.length > PAGE ? rest[PAGE - 1]![1].sequence : undefined;
      return end(200, { items, nextCursor });
    }
    if (step === "fetch") return end(this.deliveries.has(id) ? 200 : 404, this.deliveries.get(id));
    return end(this.deliveries.delete(id) ? 200 : 404);
  }
}
