import type { Server, ServerOptions } from "node:http";
import { createAdaptorServer } from "@hono/node-server";
import type { RequestHandler } from "./gate.ts";

/** Settles when the port is bound. */
export function listen(
  hostname: string,
  port: number,
  fetch: RequestHandler,
  serverOptions: ServerOptions = {},
): Promise<Server> {
  const server = createAdaptorServer({
    fetch,
    hostname,
    // Clients end the connections that they keep. If the server did, a request could be on its way already.
    serverOptions: { keepAliveTimeout: 0, ...serverOptions },
    overrideGlobalObjects: false,
  });
  return new Promise((listening, fail) => {
    server.once("error", fail);
    server.listen(port, hostname, () => listening(server as Server));
  });
}

/** Also ends the connections that are kept alive or still streaming. */
export function stopListening(server: Server): Promise<void> {
  const ended = new Promise<void>((settle) => void server.close(() => settle()));
  server.closeAllConnections();
  return ended;
}
