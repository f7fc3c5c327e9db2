import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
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
import { startLocalServer, type LocalServerOptions } from "#server";

type Question<Route extends RouteDefinition> = {
  params?: Record<PathParameter<Route["path"]>, string>;
  query?: QueryOf<Route>;
  /** A form is sent as it is, anything else as JSON. */
  body?: BodyOf<Route> | FormData;
};

type Body<Route extends RouteDefinition> = AnswerOf<Route> & Partial<ErrorBody>;

/** A served library in a folder of its own, which goes with it: `await using library = await serveLibrary()`. */
export async function serveLibrary(options: Partial<LocalServerOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-served-"));
  const server = await startLocalServer({ dataDir: folder, ...options }).catch((error: unknown) => {
    rmSync(folder, { recursive: true });
    throw error;
  });
  const { origin, token } = server;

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
    folder,
    server,
    ask,
    /** Without the token, unless the path or `init` carries it. */
    fetch(path: string, init?: RequestInit) {
      const headers = new Headers(init?.headers);
      headers.set("connection", "close");
      return fetch(origin + path, { ...init, headers });
    },
    /** Asks for a job's state until it has ended. */
    async jobEnd({ jobId }: { jobId: string }): Promise<IngestProgress> {
      for (;;) {
        const { body } = await ask(ingestRoutes.ingestProgress, { params: { jobId } });
        if (body.stage === "done" || body.stage === "failed") return body;
      }
    },
    async [Symbol.asyncDispose]() {
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
