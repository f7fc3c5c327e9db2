export { AppServerRpcError, spawnAppServer } from "./app-server.ts";
export { CodexProvider } from "./provider.ts";
