import type { ExternalClient } from "#api";

export interface ExternalConnection {
  client: ExternalClient;
  /** What the connection is called in the client's configuration. */
  name: string;
  url: string;
  token: string;
}

/** Writes a connection into the user's configuration of its client. */
export type InstallExternalTool = (connection: ExternalConnection) => Promise<void>;

export type InstallFailure =
  | "external_cli_missing"
  | "external_config_permission"
  | "external_config_conflict"
  | "external_install_failed";

/** It tells the code and no more: what a client prints may hold the token. */
export class ExternalToolInstallError extends Error {
  override readonly name = "ExternalToolInstallError";
  readonly code: InstallFailure;

  constructor(code: InstallFailure) {
    super(code);
    this.code = code;
  }
}
