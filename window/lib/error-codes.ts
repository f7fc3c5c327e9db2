import { i18n } from "./locale.ts";

const TABLES = ["ui:errors", "settings:backup.errors", "files:files.fileErrors"];

/**
 * The text of a failure that has a stable code, if there is one. A new entry in one of the tables
 * is all that a new code needs.
 */
export function errorTextFor(code: string | undefined): string | undefined {
  if (!code) return undefined;
  if (code === "harness_not_ready") return i18n.t("agent:sessionList.starting");
  const table = TABLES.find((name) => i18n.exists(`${name}.${code}`));
  return table && i18n.t(`${table}.${code}` as "ui:errors.network");
}
