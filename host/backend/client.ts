import {
  buildPath,
  LOCALE_HEADER,
  REGION_HEADER,
  type BodyOf,
  type QueryOf,
  type Region,
  type RouteDefinition,
} from "#api";
import type { HostTexts } from "#catalogue";
import type { Locale } from "#language";
import { messageOf, parseObject } from "#text";

const PROBE_TIMEOUT_MS = 5000;

export class BackendError extends Error {
  override readonly name = "BackendError";
  /** The HTTP status; 0 when no answer came. */
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }

  get isNetwork(): boolean {
    return this.status === 0;
  }
}

export const noAnswer = (cause: unknown) => new BackendError(0, "network", messageOf(cause));

export interface CallOptions<Route extends RouteDefinition> {
  params?: Record<string, string>;
  query?: QueryOf<Route>;
  body?: BodyOf<Route>;
  /** The access key travels here: the client never adds it. */
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
}

export interface BackendClient {
  /** The backend's root, without a final slash. */
  baseUrl: string;
  region: Region;
  /**
   * The JSON of a successful answer, unchecked: parse it with the route's `response`. Throws
   * `BackendError`, also when the signal aborts. There is no time limit and no retry.
   */
  call: <Route extends RouteDefinition>(
    route: Route,
    options?: CallOptions<Route>,
  ) => Promise<unknown>;
  /** Whether the backend can be reached at all. Never fails. */
  probe: () => Promise<boolean>;
}

interface ClientOptions {
  region: Region;
  /** Asked at every call, so that a change of language applies at once. */
  locale?: () => Locale;
  t: HostTexts;
}

export function createBackendClient(root: string, options: ClientOptions): BackendClient {
  const { region, locale, t } = options;
  const baseUrl = root.replace(/\/$/, "");

  function refusal(status: number, text: string): BackendError {
    const { code, error } = parseObject(text) ?? {};
    return new BackendError(
      status,
      typeof code === "string" ? code : `http_${status}`,
      typeof error === "string" ? error : t("backend.requestFailed", { status }),
    );
  }

  return {
    baseUrl,
    region,
    async call({ method, path }, { params, query, body, headers, signal } = {}) {
      const search = query && new URLSearchParams(query as Record<string, string>).toString();
      const url = baseUrl + buildPath(path, params) + (search ? `?${search}` : "");
      const { ok, status, text } = await exchange(url, {
        method,
        headers: {
          [REGION_HEADER]: region,
          ...(locale && { [LOCALE_HEADER]: locale() }),
          ...headers,
          ...(body !== undefined && { "content-type": "application/json" }),
        },
        body: body === undefined ? null : JSON.stringify(body),
        signal: signal ?? null,
      });
      if (!ok) throw refusal(status, text);
      return JSON.parse(text) as unknown;
    },
    probe: () =>
      exchange(`${baseUrl}/api/health`, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) }).then(
        ({ ok }) => ok,
        () => false,
      ),
  };
}

/** An answer that breaks off in its body counts as no answer. */
async function exchange(url: string, request: RequestInit) {
  try {
    const response = await fetch(url, request);
    return { ok: response.ok, status: response.status, text: await response.text() };
  } catch (error) {
    throw noAnswer(error);
  }
}
