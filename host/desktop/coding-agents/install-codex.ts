import { spawnAppServer } from "#agents/codex";
import { ExternalToolInstallError, type ExternalConnection } from "#server";
import { fieldsOf, textOf } from "#text";
import { conflict, isOwnHeader, STEP_TIMEOUT_MS, type InstalledClient } from "./installing.ts";

type Fields = Record<string, unknown>;

/** Codex writes its configuration itself, and refuses when it has changed since it was read. */
export async function installCodex(
  connection: ExternalConnection,
  client: InstalledClient,
): Promise<void> {
  const server = spawnAppServer(client, client.cwd);
  const ask = (method: string, params: Fields) => server.request(method, params, STEP_TIMEOUT_MS);
  try {
    const clientInfo = { name: "kestrilon", version: "1.0.0" };
    await ask("initialize", { clientInfo, capabilities: null });
    server.notify("initialized");
    const { layers } = await ask("config/read", { includeLayers: true });
    if (!Array.isArray(layers)) throw new ExternalToolInstallError("external_install_failed");
    const { config, version } = layers.map(fieldsOf).find(isUserLayer) ?? {};
    const old = fieldsOf(fieldsOf(config).mcp_servers)[connection.name];
    if (old !== undefined && !isOwnEntry(fieldsOf(old), connection)) throw conflict();
    const { status } = await ask("config/value/write", {
      keyPath: `mcp_servers.${connection.name}`,
      value: entryFor(connection, fieldsOf(old)),
      mergeStrategy: "replace",
      expectedVersion: textOf(version),
    });
    if (status !== "ok") throw conflict();
  } finally {
    await server.dispose();
  }
}

const isUserLayer = ({ name }: Fields) => fieldsOf(name).type === "user" && !fieldsOf(name).profile;

/** The set-up by hand keeps the token in a variable that is named after the connection. */
const isOwnEntry = (entry: Fields, { name, url }: ExternalConnection) =>
  entry.url === url &&
  (isOwnHeader(fieldsOf(entry.http_headers).Authorization) ||
    entry.bearer_token_env_var === `KESTRILON_MCP_${name.slice(-8).toUpperCase()}`);

/** What else the user has set for the connection stays. */
function entryFor({ url, token }: ExternalConnection, old: Fields): Fields {
  const { bearer_token_env_var: _, ...kept } = old;
  const headers = { ...fieldsOf(old.http_headers), Authorization: `Bearer ${token}` };
  return { ...kept, url, http_headers: headers };
}
