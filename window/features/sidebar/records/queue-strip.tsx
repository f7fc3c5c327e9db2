/*
 * Shows up to two strips: a progress text while there is one, and a count of broken records with a
 * button that retries them together. The caller decides which records are broken; progress comes
 * from its own hook, so either strip can appear without the other.
 */
import { useTranslation } from "react-i18next";
import { useIngestProgress } from "#window/lib";
import { useRetryAll } from "#window/records";
import { Button } from "#window/ui";

const strip = "mb-1 flex h-7 items-center gap-2 rounded-card px-2.5 text-[11.5px]";

/** Above the records: how far the latest job is, and how many of them wait for another try. */
export function QueueStrip({ brokenIds }: { brokenIds: string[] }) {
  const { t } = useTranslation("sidebar");
  const progress = useIngestProgress();
  // One mutation takes the whole list of ids, and the button stays disabled while it is pending,
  // so a second click can't send them again.
  const retry = useRetryAll();
  return (
    <>
      {progress && (
        <p role="status" title={progress} className={`${strip} bg-warning/10 text-warning`}>
          <span
            aria-hidden
            className="size-1.5 shrink-0 rounded-full bg-current motion-safe:animate-breathe"
          />
          <span className="truncate">{progress}</span>
        </p>
      )}
      {brokenIds.length > 0 && (
        <p className={`${strip} justify-between bg-error/10 text-error`}>
          {t("sourceList.brokenCount", { count: brokenIds.length })}
          <Button
            variant="text-danger"
            size="inline"
            className="text-[11.5px] text-ink"
            disabled={retry.isPending}
            onClick={() => retry.mutate(brokenIds)}
          >
            {t("sourceList.retryAll")}
          </Button>
        </p>
      )}
    </>
  );
}
