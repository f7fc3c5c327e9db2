import { createServer, type AddressInfo } from "node:net";
import { WAITING_ADDRESS } from "./app-pages.ts";

/**
 * The only proxy that the window's browser knows: whatever it wants from its maker (form predictions,
 * components, the time) ends here. The window's first request is held, and never answered.
 * Resolves to the port.
 */
export async function openDeadEnd(): Promise<number> {
  const server = createServer((socket) => {
    socket.on("error", () => {});
    socket.once("data", (request) => {
      if (!request.toString("latin1").startsWith(`GET ${WAITING_ADDRESS} `)) socket.destroy();
    });
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  server.unref();
  return (server.address() as AddressInfo).port;
}
