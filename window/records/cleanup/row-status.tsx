import { useTranslation } from "react-i18next";
import { isWaitingNetwork, processingErrorSummary, progressPercent } from "#window/lib";
import { KindDot, Tooltip } from "#window/ui";
import type { CardRow } from "./card-state.ts";

const kinds = [
  ["knowledge", "knowledge", 0],
  ["cognition", "cognition", 2],
  ["entity", "entity", 0],
  ["memories", "memory", 1],
] as const;

/** What one record brought. */
function DoneStatus({ status }: { status: NonNullable<CardRow["status"]> }) {
  const { t } = useTranslation("agent");
  const { tally, extractView, mediaType } = status;
  if (!tally) return t("ingest.processed");
  const found = kinds.filter(([key]) => tally[key] > 0);
  return (
    <span className="flex items-center gap-2 @max-[400px]:hidden">
      <Tooltip
        content={extractView && t("ingest.extractView", { count: extractView.rows })}
        side="left"
      >
        <span className="flex flex-wrap items-center justify-end gap-x-2 leading-3.5">
          {found.map(([key, kind, dim]) => (
            <span key={key} className="flex items-center gap-1">
              <KindDot kind={kind} dim={dim} size={5} />
              {t(`ingest.count.${key}`, { count: tally[key] })}
            </span>
          ))}
          {!found.length && t("ingest.nothingNew")}
        </span>
      </Tooltip>
      {tally.dropped > 0 && (
        <Tooltip content={t("ingest.droppedTitle")} side="left">
          <span className="text-warning">{t("ingest.dropped", { count: tally.dropped })}</span>
        </Tooltip>
      )}
      {mediaType === "image" && (
        <span className="rounded-full border border-stone px-1.5 text-[10px]">
          {t("ingest.imageDesc")}
        </span>
      )}
    </span>
  );
}

function RunningStatus({ status }: { status: NonNullable<CardRow["status"]> }) {
  const { t } = useTranslation("agent");
  const percent = progressPercent(status.windows);
  if (isWaitingNetwork(status)) return t("sourceState.waitingNetwork");
  if (percent === null)
    return t(status.mediaType === "image" ? "sourceState.viewingImage" : "sourceState.processing");
  return (
    <span className="flex items-center gap-2">
      <span aria-hidden className="h-1 w-11 overflow-hidden rounded-full bg-track">
        <span
          className="block h-full rounded-full bg-warning transition-[width]"
          style={{ width: `${percent}%` }}
        />
      </span>
      {t("sourceState.processingPercent", { percent })}
    </span>
  );
}

/** How far one record is, in words. */
export function RowStatus({ row: { phase, status } }: { row: CardRow }) {
  const { t } = useTranslation("agent");
  const reason = processingErrorSummary(status?.lastError);
  switch (phase) {
    case "loading":
      return "…";
    case "gone":
      return t("sourceState.gone");
    case "running":
      return status && <RunningStatus status={status} />;
    case "done":
      return status && <DoneStatus status={status} />;
    case "waiting":
      return (
        <Tooltip content={t("ingest.waitingTitle")} side="left">
          {t("sourceState.waitingModel")}
        </Tooltip>
      );
    case "undescribed":
      return (
        <Tooltip content={reason || t("ingest.undescribed")} side="left">
          {t("ingest.undescribed")}
        </Tooltip>
      );
    case "failed":
      return (
        <span className="text-error">
          {status?.extractStatus === "interrupted"
            ? t("ingest.interrupted")
            : t("ingest.failed", { reason: reason || t("ingest.unknownReason") })}
        </span>
      );
  }
}
