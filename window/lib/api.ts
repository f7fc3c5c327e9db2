import {
  buildPath,
  type AnswerOf,
  type BodyOf,
  type ErrorBody,
  type PathParameter,
  type QueryOf,
  type RouteDefinition,
} from "#api";
import { errorTextFor } from "./error-codes.ts";
import { localeHeaders } from "./locale.ts";
import { getServerInfo } from "./server-info.ts";
import { Store } from "./store.ts";

/** Set by a screen that can't do without the local server; the next answer of any kind clears it. */
export const serverOutOfReach = new Store(false);

interface Refusal {
  /** 0 when no answer came. */
  status: number;
  /** What the server said, in the user's language. */
  text?: string | undefined;
  code?: string | undefined;
  details?: unknown;
}

/** A request to the library that was refused or got no answer. */
export class ApiError extends Error {
  override readonly name = "ApiError";
  readonly status: number;
  readonly text: string | undefined;
  readonly code: string | undefined;
  readonly details: unknown;

  constructor({ status, text, code, details }: Refusal) {
    super(text ?? `HTTP ${status}`);
    this.status = status;
    this.text = text;
    this.code = code;
    this.details = details;
  }

  get isNetwork(): boolean {
    return this.status === 0;
  }
}

export const isNotFound = (error: unknown): boolean =>
  error instanceof ApiError && error.status === 404;

/** For the `catch` of a read of what may have been deleted: null, and not a failure that leaves the old answer standing. */
export function nullIfGone(error: unknown): null {
  if (isNotFound(error)) return null;
  throw error;
}

/** The code with which the library refused a request; other failures have none. */
export const refusalCode = (error: unknown): string | undefined =>
  error instanceof ApiError ? error.code : undefined;

interface AnyOptions {
  params?: Record<string, string>;
  query?: object;
  body?: unknown;
  bytes?: Blob;
  signal?: AbortSignal | undefined;
}

/** A route asks for its path's parameters and its body; the rest is the caller's choice. */
export type CallOptions<Route extends RouteDefinition> = {
  query?: QueryOf<Route>;
  /** Sent as they are, to a route without a JSON body. */
  bytes?: Blob;
  signal?: AbortSignal | undefined;
} & ([PathParameter<Route["path"]>] extends [never]
  ? object
  : { params: Record<PathParameter<Route["path"]>, string> }) &
  (Route["body"] extends object ? { body: BodyOf<Route> } : object);

/** Leaves out what is absent or empty. */
export function buildUrl(origin: string, path: string, query: object = {}): string {
  const url = new URL(path, origin);
  for (const [name, value] of Object.entries(query))
    if (value !== undefined && value !== "") url.searchParams.set(name, String(value));
  return url.href;
}

async function send(
  route: RouteDefinition,
  url: string,
  body: string | FormData | Blob | undefined,
  signal: AbortSignal | undefined,
): Promise<Response> {
  const headers = {
    authorization: `Bearer ${getServerInfo().token}`,
    ...localeHeaders(),
    ...(typeof body === "string" && { "content-type": "application/json" }),
  };
  let response: Response;
  try {
    response = await fetch(url, { method: route.method, headers, body, signal, cache: "no-store" });
  } catch (details) {
    if (signal?.aborted) throw details;
    const text = errorTextFor("network");
    throw new ApiError({ status: 0, text, code: "network", details });
  }
  serverOutOfReach.set(false);
  if (response.ok) return response;
  const { error, code, details } = (await response.json().catch(() => ({}))) as Partial<ErrorBody>;
  throw new ApiError({ status: response.status, text: error, code, details });
}

type CallArguments<Route extends RouteDefinition> =
  object extends CallOptions<Route>
    ? [options?: CallOptions<Route>]
    : [options: CallOptions<Route>];

/** Calls a route of the library. A refusal is an `ApiError`. */
export async function api<Route extends RouteDefinition>(
  route: Route,
  ...options: CallArguments<Route>
): Promise<AnswerOf<Route>> {
  return (await (await apiResponse(route, ...options)).json()) as AnswerOf<Route>;
}

/** Calls a route and leaves its answer unread, for one that is too large to parse on this thread. */
export async function apiResponse<Route extends RouteDefinition>(
  route: Route,
  ...[options]: CallArguments<Route>
): Promise<Response> {
  const { params, query, body, bytes, signal } = (options ?? {}) as AnyOptions;
  const url = buildUrl(getServerInfo().origin, buildPath(route.path, params), query);
  return send(route, url, body === undefined ? bytes : JSON.stringify(body), signal);
}

/** Calls a route that takes files. */
export async function apiForm<Route extends RouteDefinition>(
  route: Route,
  form: FormData,
  signal?: AbortSignal,
): Promise<AnswerOf<Route>> {
  const response = await send(route, buildUrl(getServerInfo().origin, route.path), form, signal);
  return (await response.json()) as AnswerOf<Route>;
}
