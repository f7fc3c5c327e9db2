import { messages } from "#language";
import { HttpError } from "../http-error.ts";
import { externalMessages } from "./messages.ts";

/** Status and code, by the text that is told. */
const REFUSALS = {
  unavailable: [503, "external_unavailable"],
  busy: [409, "external_busy"],
  changed: [409, "external_library_paused"],
  duplicate: [409, "external_connection_exists"],
  paused: [409, "external_library_paused"],
  invalidated: [401, "external_grant_invalidated"],
  notAllowed: [403, "external_permission_denied"],
  permissionsChanged: [403, "external_permission_denied"],
  fields: [400, "external_edit_fields"],
  target: [404, "external_edit_target"],
  conflict: [409, "external_edit_conflict"],
  external_cli_missing: [409, "external_cli_missing"],
  external_config_permission: [403, "external_config_permission"],
  external_config_conflict: [409, "external_config_conflict"],
  external_install_failed: [409, "external_install_failed"],
} as const;

export function refusal(reason: keyof typeof REFUSALS): HttpError {
  const [status, code] = REFUSALS[reason];
  return new HttpError(status, messages(externalMessages)[reason], code);
}
