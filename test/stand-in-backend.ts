// `npm run backend` serves it on port 3000, where `npm run dev` looks for a backend.
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json, text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import {
  announcementRoutes,
  transcribeRoutes,
  verifyRoutes,
  type AnswerOf,
  type CheckedBody,
  type PublishedAnnouncement,
  type RouteDefinition,
  type TranscriptionState,
} from "#api";
import { StandInVendor } from "./stand-in-vendor.ts";

export const ACCESS_KEY = "stand-in-access-key";

const ROUTES = {
  health: { method: "GET", path: "/api/health", public: true },
  ...transcribeRoutes,
  upload: { method: "PUT", path: "/storage/:id", public: true },
  announcements: announcementRoutes.list,
  verifyStatus: verifyRoutes.status,
  verify: verifyRoutes.verify,
  models: { method: "GET", path: "/api/v1/models" },
  chat: { method: "POST", path: "/api/v1/chat/completions" },
};
export type Step = keyof typeof ROUTES;

/** An answer: a text is sent as it is, anything else as JSON. */
export interface Reply {
  status: number;
  body?: unknown;
}
/** What happens to a request in place of its step; null lets it through. */
export type Fault = Reply | "hang up" | "silence" | null;
type Outcome = NonNullable<Fault> | Response;

export const refusal = (status: number, code: string, error = code): Reply => ({
  status,
  body: { error, code },
});
const ok = (body: unknown): Reply => ({ status: 200, body });

export interface BackendRequest {
  step: Step;
  headers: IncomingMessage["headers"];
  query: Record<string, string>;
  body: any;
}

interface Task {
  state: TranscriptionState;
  size: number;
  mime: string;
  isUploaded: boolean;
}

export const TWO_SPEAKERS = {
  text: "Shall we move the launch to Friday? Yes, I prefer Friday for the launch.",
  sentences: [
    { beginMs: 0, endMs: 30_000, text: "Shall we move the launch to Friday?", speaker: "0" },
    { beginMs: 31_000, endMs: 65_000, text: "Yes, I prefer Friday for the launch.", speaker: "1" },
  ],
  durationMs: 65_000,
  provider: "stand-in",
  model: null,
};

export function announcement(
  id: string,
  more: Partial<PublishedAnnouncement> = {},
): PublishedAnnouncement {
  const times = { publishedAt: "2026-01-01T00:00:00Z", updatedAt: "2026-01-01T00:00:00Z" };
  return {
    title: `About ${id}`,
    body: "Something is new.",
    audience: "all",
    id,
    ...times,
    ...more,
  };
}

/**
 * The maker's backend on this computer. Its relay leads to a stand-in vendor.
 *
 *     await using backend = await StandInBackend.start({ vendor });
 *     backend.fail("start", refusal(500, "internal"), "hang up");   // one fault per request, in order
 */
export class StandInBackend {
  readonly requests: BackendRequest[] = [];
  /** The transcriptions that have not been acknowledged. */
  readonly tasks = new Map<string, Task>();
  /** How a task ends, at the second question after its start. */
  outcome: Partial<TranscriptionState> = { status: "succeeded", transcript: TWO_SPEAKERS };
  /** For how many seconds an upload target is valid. */
  expiresIn = 900;
  /** The pace at which uploads are taken in. */
  bytesPerSecond = Infinity;
  announcements: PublishedAnnouncement[] = [];
  /** What answers a verification; null: the backend offers none. */
  verifier: ((request: VerifyRequest) => VerifyAnswers) | null = null;
  /** Awaited when a request has come, before anything is done about it. */
  onRequest: (request: BackendRequest) => unknown = () => {};

  readonly #vendor: StandInVendor | undefined;
  readonly #faults = new Map<Step, Fault[]>();
  readonly #server = createServer({ requestTimeout: 0 }, (request, response) => {
    this.#serve(request)
      .then((outcome) => send(response, outcome))
      .catch((error: unknown) => response.destroy(error as Error));
  });
  #lastTask = 0;

  private constructor(vendor: StandInVendor | undefined) {
    this.#vendor = vendor;
  }

  static async start({ vendor, port = 0 }: { vendor?: StandInVendor; port?: number } = {}) {
    const backend = new StandInBackend(vendor);
    await once(backend.#server.listen(port, "127.0.0.1"), "listening");
    return backend;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  fail(step: Step, ...faults: Fault[]): void {
    this.#faults.set(step, [...(this.#faults.get(step) ?? []), ...faults]);
  }

  asked(step: Step): BackendRequest[] {
    return this.requests.filter((request) => request.step === step);
  }

  async close(): Promise<void> {
    this.#server.close().closeAllConnections();
    await once(this.#server, "close");
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }

  async #serve(request: IncomingMessage): Promise<Outcome> {
    const url = new URL(request.url ?? "", this.origin);
    const found = routeOf(request.method, url.pathname);
    if (!found) return refusal(404, "no_route");
    const { step, route, id } = found;
    const { headers } = request;
    const body = request.method === "POST" ? await json(request) : undefined;
    const asked = { step, headers, query: Object.fromEntries(url.searchParams), body };
    this.requests.push(asked);
    await this.onRequest(asked);
    if (request.socket.destroyed) return "silence";

    const fault = this.#faults.get(step)?.shift();
    if (typeof fault === "string") return fault;
    if (fault && step === "upload") await text(request);
    if (fault) return fault;
    if (!route.public && headers.authorization !== `Bearer ${ACCESS_KEY}`)
      return refusal(401, "unauthorized", "Unknown access key");
    if (route.body?.safeParse(body).error) return refusal(400, "invalid_request");
    if (step === "models" || step === "chat") return this.#relay(asked, url);
    return this.#answer({ ...asked, step }, id, request);
  }

  #answer(
    { step, body, query }: BackendRequest & { step: Exclude<Step, "models" | "chat"> },
    id: string,
    request: IncomingMessage,
  ): Reply | Promise<Reply> {
    if (step === "health") return ok({ ok: true });
    if (step === "announcements") return this.#page(query);
    if (step === "verifyStatus") return ok({ enabled: this.verifier !== null });
    if (step === "verify") {
      if (!this.verifier) return refusal(503, "verifier_unconfigured");
      return ok({ model: "stand-in", answers: this.verifier(body), usage: { input_tokens: 1 } });
    }
    if (step === "create") return this.#create(body);

    const task = this.tasks.get(id);
    if (!task) return refusal(404, "not_found");
    if (step === "upload") return this.#receive(task, request);
    if (step === "ack") return ok({ ok: this.tasks.delete(id) });
    const { state } = task;
    if (step === "start") {
      if (!task.isUploaded) return refusal(409, "upload_incomplete");
      state.status = "submitted";
    } else if (state.status === "submitted") state.status = "running";
    else if (state.status === "running") Object.assign(state, this.outcome);
    return ok(state);
  }

  #create({ size, mime }: CheckedBody<typeof transcribeRoutes.create>): Reply {
    const id = `task-${++this.#lastTask}`;
    const createdAt = new Date().toISOString();
    const empty = { transcript: null, error: null, durationMs: null };
    const state = { id, status: "created", createdAt, ...empty } as const;
    this.tasks.set(id, { state, size, mime, isUploaded: false });
    const headers = { "content-type": mime };
    const upload = { url: `${this.origin}/storage/${id}`, method: "PUT", headers };
    return ok({ id, upload, expiresIn: this.expiresIn });
  }

  /** Like a presigned address, it takes the announced length with the given headers and no others. */
  async #receive(task: Task, request: IncomingMessage): Promise<Reply> {
    let size = 0;
    for await (const { length } of request as AsyncIterable<Buffer>) {
      size += length;
      const pause = (length / this.bytesPerSecond) * 1000;
      if (pause) await new Promise((resolve) => setTimeout(resolve, pause));
    }
    const { host: _host, connection: _connection, ...headers } = request.headers;
    const { "content-type": mime, "content-length": length, ...others } = headers;
    const isSigned = mime === task.mime && length === `${task.size}` && !Object.keys(others).length;
    task.isUploaded = isSigned && size === task.size;
    return { status: task.isUploaded ? 200 : 403 };
  }

  #page({ cursor = "0", limit = "20" }: Record<string, string>): Reply {
    const end = Number(cursor) + Number(limit);
    const items = this.announcements.slice(Number(cursor), end);
    const nextCursor = end < this.announcements.length ? `${end}` : null;
    return ok({ items, nextCursor, revision: "1" });
  }

  async #relay({ body }: BackendRequest, url: URL): Promise<Outcome> {
    if (!this.#vendor) return refusal(503, "no_models");
    const there = this.#vendor.origin + url.pathname.replace("/api", "");
    return fetch(there, body && { method: "POST", body: JSON.stringify(body) });
  }
}

type VerifyRequest = CheckedBody<typeof verifyRoutes.verify>;
type VerifyAnswers = AnswerOf<typeof verifyRoutes.verify>["answers"];

function routeOf(method: string | undefined, path: string) {
  for (const [step, route] of Object.entries(ROUTES)) {
    const match = new RegExp(`^${route.path.replace(":id", "([^/]+)")}$`).exec(path);
    if (match && route.method === method)
      return { step: step as Step, route: route as RouteDefinition, id: match[1] ?? "" };
  }
  return null;
}

async function send(response: ServerResponse, outcome: Outcome): Promise<void> {
  if (outcome === "hang up") response.destroy();
  if (typeof outcome === "string") return;
  if (outcome instanceof Response) {
    response.writeHead(outcome.status, { "content-type": outcome.headers.get("content-type")! });
    await pipeline(outcome.body!, response);
    return;
  }
  const { status, body = "" } = outcome;
  response.writeHead(status, { "content-type": "application/json" });
  response.end(typeof body === "string" ? body : JSON.stringify(body));
}

if (import.meta.main) {
  const vendor = await StandInVendor.start();
  vendor.models = [{ id: "gpt-6.1-sol" }];
  vendor.otherwise = (request) => `You said: ${request.text}`;
  const backend = await StandInBackend.start({ vendor, port: 3000 });
  console.log(`A stand-in backend at ${backend.origin}; its access key is ${ACCESS_KEY}`);
}
