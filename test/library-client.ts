import { setTimeout as wait } from "node:timers/promises";
import {
  ingestRoutes,
  type AnswerOf,
  type BodyOf,
  type ErrorBody,
  type IngestProgress,
  type PathParameter,
  type QueryOf,
  type RouteDefinition,
} from "#api";

type Question<Route extends RouteDefinition> = {
  params?: Record<PathParameter<Route["path"]>, string>;
  query?: QueryOf<Route>;
  /** A form is sent as it is, anything else as JSON. */
  body?: BodyOf<Route> | FormData;
};

type Body<Route extends RouteDefinition> = AnswerOf<Route> & Partial<ErrorBody>;

/** Asks the server of a library. */
export function clientOf({ origin, token }: { origin: string; token: string }) {
  /** Asks as the window does, in English. */
  async function ask<Route extends RouteDefinition>(
    route: Route,
    { params, query, body }: Question<Route> = {},
  ): Promise<{ status: number; body: Body<Route> }> {
    const names: Record<string, string> = params ?? {};
    const path = route.path.replace(/:(\w+)/g, (_, name) => encodeURIComponent(names[name]!));
    const url = new URL(path, origin);
    const values = Object.entries(query ?? {}) as [string, string | number | undefined][];
    for (const [name, value] of values) {
      if (value !== undefined) url.searchParams.set(name, String(value));
    }
    const authorization = `Bearer ${token}`;
    const answer = await fetch(url, {
      method: route.method,
      // The next server may have the same port: a connection to this one must not be used for it.
      headers: { connection: "close", authorization, "accept-language": "en" },
      body: body instanceof FormData ? body : JSON.stringify(body),
    });
    return { status: answer.status, body: (await answer.json()) as Body<Route> };
  }

  return {
    ask,
    /** Asks for a job's state until it has ended. */
    async jobEnd({ jobId }: { jobId: string }): Promise<IngestProgress> {
      for (;;) {
        const { body } = await ask(ingestRoutes.ingestProgress, { params: { jobId } });
        if (body.stage === "done" || body.stage === "failed") return body;
        // The server that is asked often works in this very thread.
        await wait(20);
      }
    },
  };
}
