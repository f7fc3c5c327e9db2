import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

// Stands in for the library's server until its room exists: nothing is served yet.

export interface LibraryServer {
  port: number;
  token: string;
  origin: string;
  /** Stops accepting and waits for what is in flight. */
  quiesce(): Promise<void>;
  close(): Promise<void>;
  hasActiveTasks(): boolean;
}

interface ServerOptions {
  dataDir: string;
  token: string;
  port: number;
  mounts: { prefix: string; handler: (request: Request) => Response | Promise<Response> }[];
}

export async function startServer(options: ServerOptions): Promise<LibraryServer> {
  const server = createServer((_, response) => {
    response.writeHead(503, { "access-control-allow-origin": "*" });
    response.end(JSON.stringify({ error: "还没有资料库服务 · No library is served yet" }));
  });
  await new Promise<void>((listening, fail) => {
    server.once("error", fail);
    server.listen(options.port, "127.0.0.1", listening);
  });
  const { port } = server.address() as AddressInfo;
  return {
    port,
    token: options.token,
    origin: `http://127.0.0.1:${port}`,
    quiesce: () => Promise.resolve(),
    async close() {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
    hasActiveTasks: () => false,
  };
}

export function recoverInterrupted(): Promise<{ resumed: number } | undefined> {
  return Promise.resolve(undefined);
}
