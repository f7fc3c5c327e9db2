export type { RequestHandler } from "./gate.ts";
export {
  openLocalMemoryContext,
  recoverInterruptedIngest,
  startLocalServer,
  type LocalServer,
  type LocalServerOptions,
} from "./local-server.ts";
