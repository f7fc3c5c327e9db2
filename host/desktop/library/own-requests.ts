import { buildPath, routes, type AnswerOf, type RouteDefinition } from "#api";
import type { LocalServer } from "#server";

/** Asks the library's server as the window would. */
async function ask<Route extends RouteDefinition>(
  { origin, token }: LocalServer,
  route: Route,
  {
    params,
    query = "",
    signal,
  }: { params?: Record<string, string>; query?: string; signal?: AbortSignal } = {},
): Promise<AnswerOf<Route>> {
  const headers = { authorization: `Bearer ${token}` };
  const answer = await fetch(origin + buildPath(route.path, params) + query, {
    method: route.method,
    headers,
    signal,
  });
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  return (await answer.json()) as AnswerOf<Route>;
}

/** Asks the library to go on with every record that waits for a model. */
export const postResume = (server: LocalServer) => ask(server, routes.ingest.resume);

/** The number of records that are being read; 0 when the library doesn't tell within two seconds. */
export function runningCount(server: LocalServer): Promise<number> {
  const signal = AbortSignal.timeout(2000);
  return ask(server, routes.sources.activity, { query: "?limit=1", signal }).then(
    ({ counts }) => counts.running,
    () => 0,
  );
}

/** Whether a record exists; false when the library doesn't tell within five seconds. */
export function hasSource(server: LocalServer, sourceId: string): Promise<boolean> {
  const signal = AbortSignal.timeout(5000);
  return ask(server, routes.sources.detail, { params: { sourceId }, signal }).then(
    () => true,
    () => false,
  );
}
