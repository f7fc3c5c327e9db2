import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServer, type LocalServerOptions } from "#server";
import { clientOf } from "./library-client.ts";

/** A served library in a folder of its own, which goes with it: `await using library = await serveLibrary()`. */
export async function serveLibrary(options: Partial<LocalServerOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-served-"));
  const server = await startLocalServer({ dataDir: folder, ...options }).catch((error: unknown) => {
    rmSync(folder, { recursive: true });
    throw error;
  });
  const { origin } = server;

  return {
    folder,
    server,
    ...clientOf(server),
    /** Without the token, unless the path or `init` carries it. */
    fetch(path: string, init?: RequestInit) {
      const headers = new Headers(init?.headers);
      headers.set("connection", "close");
      return fetch(origin + path, { ...init, headers });
    },
    async [Symbol.asyncDispose]() {
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
