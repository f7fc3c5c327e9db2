import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import { i18n } from "#window/lib";
import { useRetrySource } from "#window/records";
import { Button, classes, MonoTag, toastError } from "#window/ui";

function insightOf(detail: SourceDetail): { text: string; tone?: string; canRetry?: boolean } {
  const { extractStatus, failKind, lastError, summary } = detail;
  const t = i18n.getFixedT(null, "gallery");
  switch (extractStatus) {
    case "running":
      return { text: t("gallery.describing"), tone: "text-warning" };
    case "queued":
      return { text: t("gallery.describing") };
    case "waiting":
      return { text: t("gallery.waiting"), tone: "text-warning" };
    case "failed": {
      if (failKind === "vision_unsupported")
        return { text: t("gallery.undescribed"), tone: "text-warning", canRetry: true };
      const reason = lastError || t("gallery.unknownReason");
      return { text: t("gallery.failed", { reason }), tone: "text-error", canRetry: true };
    }
    case "interrupted":
      return { text: t("gallery.interrupted"), tone: "text-error", canRetry: true };
    case "cancelled":
      return { text: t("gallery.interrupted"), canRetry: true };
    case "done":
    default:
      return { text: summary || t("gallery.noSummary") };
  }
}

/** What a model saw in the picture, or why there is no description yet. */
export function Cognition({ detail }: { detail: SourceDetail }) {
  const { t } = useTranslation(["gallery", "common"]);
  const retry = useRetrySource(detail.sourceId);
  const { text, tone = "text-paper", canRetry } = insightOf(detail);
  return (
    <>
      <MonoTag className="shrink-0 text-accent-strong">{t("gallery.cognition")}</MonoTag>
      <p
        role="status"
        className={classes("max-h-18 flex-1 overflow-y-auto text-[12.5px] wrap-anywhere", tone)}
      >
        {text}
      </p>
      {canRetry && (
        <Button
          variant="pill"
          size="pill-sm"
          disabled={retry.isPending}
          onClick={() => void retry.mutateAsync().catch(toastError)}
        >
          {t(retry.isPending ? "gallery.retrying" : "common:retry")}
        </Button>
      )}
    </>
  );
}
