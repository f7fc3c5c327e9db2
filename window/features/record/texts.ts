import type { AnswerOf, routes, SourceDetail } from "#api";
import {
  agentLabel,
  formatDateTime,
  i18n,
  isWaitingNetwork,
  processingErrorSummary,
  progressPercent,
} from "#window/lib";
import { dotted, sizeAndFormat, sourceKindLabel, type DeleteRecordMode } from "#window/records";
import { toast } from "#window/ui";

/** Characters of a failure's reason on the record's page, where the line may wrap. */
const LONGEST_REASON = 160;

const t = i18n.getFixedT(null, "record");

/** Kind, size and format, and time of upload. */
export function metaLine(detail: SourceDetail): string {
  const { externalClient, capturedAt } = detail;
  return dotted(
    externalClient
      ? t("record.externalClient", { client: agentLabel(externalClient) })
      : sourceKindLabel(detail),
    sizeAndFormat(detail),
    t("record.uploadedAt", { when: formatDateTime(capturedAt) }),
  );
}

type Progress = Pick<SourceDetail, "extractStatus" | "connection" | "windows" | "lastError">;

/** How far the record is read; empty when it is done. */
export function statusLine(record: Progress): string {
  const { extractStatus, windows, lastError } = record;
  const partial = windows && windows.total > 1 && t("record.partial", windows);
  switch (extractStatus) {
    case "running": {
      if (isWaitingNetwork(record)) return t("record.waitingNetwork");
      const percent = progressPercent(windows);
      return percent === null ? t("record.running") : t("record.runningPercent", { percent });
    }
    case "queued":
    case "waiting":
      return t(`record.${extractStatus}`);
    case "failed": {
      const reason =
        (lastError && processingErrorSummary(lastError, LONGEST_REASON)) ||
        t("record.unknownReason");
      return dotted(t("record.failed", { reason }), partial, t("record.recoverable"));
    }
    case "cancelled":
      return dotted(t("record.cancelled"), partial, t("record.recoverable"));
    case "interrupted":
      return dotted(t("record.interrupted"), partial);
    case "done":
    default:
      return "";
  }
}

/** How long the notice of an unfinished clean-up stays. */
const WARNING_MS = 6000;

export function tellDeleted(mode: DeleteRecordMode, gone: AnswerOf<typeof routes.sources.delete>) {
  if (gone.cleanupWarnings.length > 0) {
    const steps = gone.cleanupWarnings
      .map((warning) => t(`record.cleanupWarnings.${warning}`))
      .join(t("record.cleanupSeparator"));
    toast(t("record.deletedCleanupPending", { steps }), "info", WARNING_MS);
  } else if (mode === "cascade") {
    const { exclusiveAssets, sharedAssets, exclusiveEvents, sharedEvents } = gone;
    const assets = t("record.assetCount", { count: exclusiveAssets.length + sharedAssets.length });
    const events = t("record.eventCount", { count: exclusiveEvents.length + sharedEvents.length });
    toast(t("record.deletedWith", { assets, events }), "success");
  } else {
    toast(t("record.deleted"), "success");
  }
}
