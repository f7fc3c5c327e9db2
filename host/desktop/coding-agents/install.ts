import { AppServerRpcError } from "#agents/codex";
import { ExternalToolInstallError, type ExternalConnection } from "#server";
import { childEnv, detectCli } from "#sessions";
import { fieldsOf, messageOf } from "#text";
import { installClaude } from "./install-claude.ts";
import { installCodex } from "./install-codex.ts";

/** Of a file that it can't write, Codex says only "failed to persist", without the system's reason. */
const NO_PERMISSION =
  /failed to persist|permission denied|access is denied|operation not permitted|read.only|拒绝访问|访问被拒绝|权限不足|\bEACCES\b|\bEPERM\b/i;
const CONFLICT = /version mismatch|version conflict|already exists/i;

/**
 * Writes a connection to the memory into the user's own Claude Code or Codex. Only an entry that this
 * program wrote is ever replaced. Every failure is an `ExternalToolInstallError`.
 */
export async function installExternalCli(
  connection: ExternalConnection,
  cwd: string,
  userEnv: NodeJS.ProcessEnv,
): Promise<void> {
  const env = childEnv(userEnv);
  const { path: executable } = await detectCli(connection.client, { env });
  if (!executable) throw new ExternalToolInstallError("external_cli_missing");
  const install = connection.client === "claude" ? installClaude : installCodex;
  try {
    await install(connection, { executable, cwd, env });
  } catch (error) {
    throw installErrorOf(error);
  }
}

function installErrorOf(error: unknown): ExternalToolInstallError {
  if (error instanceof ExternalToolInstallError) return error;
  const text = messageOf(error);
  if (NO_PERMISSION.test(text)) return new ExternalToolInstallError("external_config_permission");
  const code = error instanceof AppServerRpcError && fieldsOf(error.data).config_write_error_code;
  const isConflict = code === "configVersionConflict" || CONFLICT.test(text);
  return new ExternalToolInstallError(
    isConflict ? "external_config_conflict" : "external_install_failed",
  );
}
