import { join } from "node:path";
import { log, type Environment } from "#platform";
import type { ExternalConnection, ExternalTools, LocalServer } from "#server";
import { messageOf } from "#text";

interface ExternalAccessOptions {
  userData: string;
  development: boolean;
  /** In place of the usual one. */
  port: number | undefined;
  /** The variables of the user's login shell. */
  shellEnv: Promise<Environment>;
}

/** A development run and the installed program can run side by side. */
const CHANNELS = {
  stable: { environment: "stable:global", port: 47635 },
  dev: { environment: "dev:global", port: 47639 },
};

export type ExternalAccess = ReturnType<typeof externalAccess>;

/** Connects outside tools with whichever library is open. It starts with the first library. */
export function externalAccess(options: ExternalAccessOptions) {
  const { userData, development, port, shellEnv } = options;
  let server: LocalServer | null = null;
  let started: Promise<ExternalTools | undefined> | undefined;

  function answer(request: Request): Response | Promise<Response> {
    const error = "The Kestrilon library is opening or undergoing maintenance.";
    return server?.externalFetch(request) ?? Response.json({ error }, { status: 503 });
  }

  async function install(connection: ExternalConnection): Promise<void> {
    const { installExternalCli } = await import("./coding-agents/install.ts");
    await installExternalCli(connection, userData, await shellEnv);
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
        install,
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
    /** From now on they reach the library of this server; null: none. */
    leadTo: (next: LocalServer | null): void => void (server = next),
    close: async (): Promise<void> => (await started)?.close(),
  };
}
