import type { ServerInfo } from "#api";
import { HarnessClient } from "./harness/index.ts";
import { localeHeaders } from "./locale.ts";

let current: ServerInfo | undefined;

/** The client for the chat service, set by `setServerInfo`. */
export let harness: HarnessClient;

export function setServerInfo(info: ServerInfo): void {
  current = info;
  harness = new HarnessClient({
    baseUrl: `${info.origin}/harness`,
    token: info.token,
    fetch: (url, request) => {
      const headers = new Headers(request?.headers);
      for (const [name, value] of Object.entries(localeHeaders())) headers.set(name, value);
      return fetch(url, { ...request, headers, cache: "no-store" });
    },
  });
}

/** Known before the first screen is drawn, and constant while the window lives. */
export function getServerInfo(): ServerInfo {
  if (!current) throw new Error("The window does not know its server yet");
  return current;
}
