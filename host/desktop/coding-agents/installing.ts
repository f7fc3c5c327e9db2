import { ExternalToolInstallError } from "#server";

/** The user's Claude Code or Codex, and how to start it. */
export interface InstalledClient {
  executable: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** How long one step of an installation may take. */
export const STEP_TIMEOUT_MS = 15_000;

/** Whether an Authorization header holds a token that this program gave out. */
export const isOwnHeader = (header: unknown): header is string =>
  typeof header === "string" && /^Bearer qz_ext_[\da-f]{64}$/.test(header);

export const conflict = (): Error => new ExternalToolInstallError("external_config_conflict");
