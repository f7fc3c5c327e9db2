import type { SourceListItem } from "#api";
import {
  agentLabel,
  basenameOf,
  i18n,
  isWaitingNetwork,
  processingErrorSummary,
  progressPercent,
} from "#window/lib";
import { sourceKindLabel } from "#window/records";

function failureText({ failKind, lastError }: SourceListItem): string {
  const { t } = i18n;
  const reason = processingErrorSummary(lastError);
  if (failKind === "quality")
    return reason
      ? t("activity:activity.qualityFailedWith", { reason })
      : t("activity:activity.qualityFailed");
  return reason
    ? t("activity:activity.failedWith", { reason })
    : t("activity:activity.status.failed");
}

/** Why a record is not done yet. */
export function statusText(record: SourceListItem): string {
  const { extractStatus, windows } = record;
  if (extractStatus === "failed") return failureText(record);
  if (isWaitingNetwork(record)) return i18n.t("activity:activity.status.waitingNetwork");
  const percent = extractStatus === "running" ? progressPercent(windows) : null;
  return percent === null
    ? i18n.t(`activity:activity.status.${extractStatus}`)
    : i18n.t("activity:activity.status.runningPercent", { percent });
}

/** Where a record came from: a coding agent and its project, else the record's kind. */
export function originLabel(record: SourceListItem): string {
  if (!record.cliOrigin) return sourceKindLabel(record);
  const { kind, cwd } = record.cliOrigin;
  const agent = agentLabel(kind === "codex" ? kind : "claude");
  return cwd ? `${agent} · ${basenameOf(cwd)}` : agent;
}
