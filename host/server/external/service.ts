import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { RequestHandler } from "../gate.ts";
import { listen, stopListening } from "../listening.ts";
import { administration } from "./administration.ts";
import { endpoint } from "./endpoint.ts";
import { Grants } from "./grants.ts";
import type { InstallExternalTool } from "./installer.ts";
import type { OpenLibrary } from "./open-library.ts";

export interface ExternalToolsOptions {
  /** The file of the grants. */
  path: string;
  /** Grants of another environment are kept, but neither listed nor accepted. */
  environment: string;
  /** Clients keep it in their configuration. 0: any free one. */
  port: number;
  install?: InstallExternalTool | undefined;
}

/** How one library meets outside tools: the user's routes, and the clients' endpoint. */
export interface ExternalFace {
  admin: RequestHandler;
  mcp: RequestHandler;
}

export type ExternalTools = ReturnType<typeof createExternalTools>;

const LOOPBACK = "127.0.0.1";

/** The grants of outside tools, and the listener that they speak to. Both outlast every library. */
export function createExternalTools({ path, environment, port, install }: ExternalToolsOptions) {
  const grants = new Grants(path, environment);
  let listener: Server | null = null;
  const host = () => listener && `${LOOPBACK}:${(listener.address() as AddressInfo).port}`;
  const url = () => listener && `http://${host()}/mcp`;

  return {
    forLibrary: (library: OpenLibrary): ExternalFace => ({
      admin: administration({ grants, library, url, install }),
      mcp: endpoint({ grants, library, host }),
    }),
    async listen(handle: RequestHandler): Promise<void> {
      listener = await listen(LOOPBACK, port, async (request) => {
        const answer = await handle(request);
        answer.headers.set("cache-control", "no-store");
        return answer;
      });
    },
    async close(): Promise<void> {
      const closing = listener;
      listener = null;
      if (closing) await stopListening(closing);
    },
    invalidateAll: (): void => grants.remove(() => true),
    invalidateProfile: (id: string): void => grants.remove(({ profileId }) => profileId === id),
  };
}
