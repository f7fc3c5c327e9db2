import { getPath } from "hono/utils/url";
import { externalToolRoutes, sourceRoutes } from "#api";
import { localeFromHeader, withLocale } from "#requests";
import { carriedToken, checkLocalToken } from "./authentication.ts";
import type { OutsideCalls } from "./external/outside-calls.ts";
import { errorAnswer, errorResponse } from "./http-error.ts";
import { beginsWork } from "./mount.ts";

export type RequestHandler = (request: Request) => Response | Promise<Response>;

export interface GateOptions {
  /** Handlers of whole path prefixes, tried in order before the routes. */
  mounts?: readonly { prefix: string; handler: RequestHandler }[] | undefined;
  /** Only reading is allowed while it answers true. */
  maintenance?: (() => boolean) | undefined;
  /** Why work in the background can't begin now, if so. */
  taskBlockReason?: (() => string | null | undefined) | undefined;
}

/** The side of a library that outside tools reach. */
interface Outside {
  /** Answers the routes by which the user connects them. */
  admin: RequestHandler;
  calls: OutsideCalls;
}

const CORS_HEADERS = {
  "access-control-allow-origin": "*",
  "access-control-allow-methods": "GET,POST,PUT,PATCH,DELETE,OPTIONS",
  "access-control-allow-headers": "authorization,content-type,x-kestrilon-token",
  "access-control-max-age": "86400",
};

/** Every request passes here. It counts those under way, so that closing can wait for them. */
export class Gate {
  readonly #routes: RequestHandler;
  readonly #options: GateOptions;
  readonly #outside: Outside | undefined;
  #inFlight = 0;
  #tasks = 0;
  #isOpen = true;
  readonly #drained = Promise.withResolvers<void>();

  constructor(routes: RequestHandler, options: GateOptions, outside?: Outside) {
    this.#routes = routes;
    this.#options = options;
    this.#outside = outside;
  }

  /** Whether a request that begins work, or an outside tool, is being answered. */
  get hasTasks(): boolean {
    return this.#tasks > 0 || Boolean(this.#outside?.calls.isBusy);
  }

  /** Refuses new requests; settles when those under way are answered. */
  async close(): Promise<void> {
    this.#isOpen = false;
    if (this.#inFlight === 0) this.#drained.resolve();
    await Promise.all([this.#drained.promise, this.#outside?.calls.close()]);
  }

  readonly fetch = async (request: Request): Promise<Response> => {
    if (!this.#isOpen) return refuse(503, "正在维护资料库，请稍后重试。");
    this.#inFlight++;
    try {
      const locale = localeFromHeader(request.headers.get("accept-language"));
      return await withLocale(locale, () => this.#answer(request));
    } finally {
      this.#inFlight--;
      if (!this.#isOpen && this.#inFlight === 0) this.#drained.resolve();
    }
  };

  async #answer(request: Request): Promise<Response> {
    const { mounts = [], maintenance, taskBlockReason } = this.#options;
    const { method } = request;
    if (maintenance?.() && !["GET", "HEAD", "OPTIONS"].includes(method)) {
      return refuse(503, "正在备份或恢复，请稍后重试。");
    }
    if (method === "OPTIONS") return allowOrigins(new Response(null, { status: 204 }));

    // As the router reads it: an encoded letter must not lead past a check.
    const path = getPath(request);
    const mount = mounts.find(({ prefix }) => path.startsWith(prefix));
    const isTask = !mount && beginsWork(method, path);
    const reason = isTask && taskBlockReason?.();
    if (reason) return refuse(409, reason);

    if (isTask) this.#tasks++;
    try {
      return open(await (mount ? mount.handler(request) : this.#route(request, path)));
    } catch (error) {
      return open(errorResponse(error, `${method} ${path}`));
    } finally {
      if (isTask) this.#tasks--;
    }
  }

  #route(request: Request, path: string): Response | Promise<Response> {
    const outside = this.#outside;
    if (outside && `${path}/`.startsWith(`${externalToolRoutes.status.path}/`)) {
      return outside.calls.run(() => outside.admin(request));
    }
    if (outside && isWipe(request, path)) return outside.calls.wipe(() => this.#routes(request));
    return this.#routes(request);
  }
}

/** Without the right token it doesn't count as a wipe, and makes no other request wait. */
function isWipe(request: Request, path: string): boolean {
  const { wipeAll } = sourceRoutes;
  if (request.method !== wipeAll.method || path !== wipeAll.path) return false;
  return checkLocalToken(carriedToken(request)) === "ok";
}

/** The page of the window comes from another origin; the token, not the origin, says who may read. */
function allowOrigins(answer: Response): Response {
  for (const [name, value] of Object.entries(CORS_HEADERS)) answer.headers.set(name, value);
  return answer;
}

function open(answer: Response): Response {
  answer.headers.set("cache-control", "no-store");
  return allowOrigins(answer);
}

function refuse(status: number, error: string): Response {
  return allowOrigins(errorAnswer(status, { error, code: "backup_busy" }));
}
