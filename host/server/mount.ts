import type { Context, Hono } from "hono";
import { z } from "zod";
import type { AnswerOf, CheckedBody, CheckedQuery, PathParameter, RouteDefinition } from "#api";
import { messages } from "#language";
import { getStoreProvider, type SqliteStoreImpl } from "#store";
import type { RequestState } from "./authentication.ts";
import { badRequest, errorResponse, HttpError } from "./http-error.ts";
import { routeMessages } from "./messages.ts";

/** What a route's handler gets: query and body are checked, parameters decoded. */
export interface RouteRequest<Route extends RouteDefinition> {
  userId: string;
  /** The open library. Take it before the first wait and pass it along. */
  readonly store: SqliteStoreImpl;
  query: CheckedQuery<Route>;
  body: CheckedBody<Route>;
  params: Record<PathParameter<Route["path"]>, string>;
  c: Context<RequestState>;
}

/** A value is sent as JSON, a ready answer (a file, a stream) as it is. */
export type RouteAnswer<Route extends RouteDefinition> = AnswerOf<Route> | Response;

const working: { method: string; pattern: URLPattern }[] = [];

/** Whether a request leads to a route that begins work. */
export function beginsWork(method: string, pathname: string): boolean {
  return working.some((route) => route.method === method && route.pattern.test({ pathname }));
}

/**
 * Binds a route to its handler. A refusal is thrown as an HttpError; whatever else is thrown counts
 * as a failure of the program.
 */
export function mount<const Route extends RouteDefinition>(
  app: Hono<RequestState>,
  route: Route,
  handle: (request: RouteRequest<Route>) => RouteAnswer<Route> | Promise<RouteAnswer<Route>>,
): void {
  if (route.beginsWork)
    working.push({ method: route.method, pattern: new URLPattern({ pathname: route.path }) });
  app.on(route.method, route.path, async (c) => {
    try {
      const query = check("query", route.query, c.req.query());
      const body = check("body", route.body, route.body && (await readJson(c)));
      const userId = c.get("userId");
      if (!userId && !route.public) throw unauthorized();
      const answer = await handle({
        userId: userId ?? "",
        get store() {
          return getStoreProvider().open(this.userId);
        },
        query: query as CheckedQuery<Route>,
        body: body as CheckedBody<Route>,
        params: c.req.param() as RouteRequest<Route>["params"],
        c,
      });
      return answer instanceof Response ? answer : Response.json(answer);
    } catch (error) {
      return errorResponse(error, `${route.method} ${route.path}`);
    }
  });
}

function unauthorized(): HttpError {
  return new HttpError(401, messages(routeMessages).unauthorized, "unauthorized");
}

/** Malformed JSON counts as an empty object, as no body does; a body cut off on its way fails. */
async function readJson(c: Context): Promise<unknown> {
  const text = await c.req.text();
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

function check(part: "query" | "body", schema: z.ZodType | undefined, value: unknown): unknown {
  if (!schema) return undefined;
  const { data, error } = schema.safeParse(value);
  if (error) throw badRequest(`${part} 校验失败`, z.flattenError(error));
  return data;
}
