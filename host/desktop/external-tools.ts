import { join } from "node:path";
import { log } from "#platform";
import type { ExternalTools, LocalServer } from "#server";
import { messageOf } from "#text";

interface ExternalAccessOptions {
  userData: string;
  development: boolean;
  /** In place of the usual one. */
  port: number | undefined;
  /** The server of the open library. */
  server: () => LocalServer | undefined;
}

/** A development run and the installed program can run side by side. */
const CHANNELS = {
  stable: { environment: "stable:global", port: 47635 },
  dev: { environment: "dev:global", port: 47639 },
};

export type ExternalAccess = ReturnType<typeof externalAccess>;

/** The way of outside tools into whichever library is open. It starts with the first library. */
export function externalAccess({ userData, development, port, server }: ExternalAccessOptions) {
  let started: Promise<ExternalTools | undefined> | undefined;

  function answer(request: Request): Response | Promise<Response> {
    const error = "The Kestrilon library is opening or undergoing maintenance.";
    return server()?.externalFetch(request) ?? Response.json({ error }, { status: 503 });
  }

  /** Without its port the service still lets the user see and revoke connections. */
  async function start(): Promise<ExternalTools | undefined> {
    const { createExternalTools } = await import("#server");
    const channel = CHANNELS[development ? "dev" : "stable"];
    let tools: ExternalTools | undefined;
    try {
      tools = createExternalTools({
        path: join(userData, "external-mcp-grants.json"),
        environment: channel.environment,
        port: port ?? channel.port,
      });
      await tools.listen(answer);
    } catch (error) {
      log(`外部 MCP 启动失败:${messageOf(error)}`);
    }
    return tools;
  }

  return {
    /** None when the file of the grants can't be read. */
    service: () => (started ??= start()),
    close: async (): Promise<void> => (await started)?.close(),
  };
}
