import { useTranslation } from "react-i18next";
import { ACTIVITY_RECORDS, type ExtractStatus, type SourceListItem } from "#api";
import { processingErrorSummary, technicalErrorDetails } from "#window/lib";
import { useRetryAll, useSourceActivity } from "#window/records";
import { Button, FileTypeIcon } from "#window/ui";
import { originLabel, statusText } from "./pending-texts.ts";

/** Failures have the warning's colour, not the error's: each can be taken up again. */
const tones: Record<ExtractStatus, string> = {
  queued: "text-warning",
  running: "text-warning",
  waiting: "text-warning",
  interrupted: "text-warning",
  failed: "text-warning",
  cancelled: "text-hint",
  done: "text-success",
};

const BROKEN = new Set<ExtractStatus>(["failed", "interrupted", "cancelled"]);

interface IngestProgressProps {
  onOpenModels: () => void;
  onOpenSource: (sourceId: string) => void;
}

function PendingRow({ record, onOpen }: { record: SourceListItem; onOpen: () => void }) {
  const { title, originalFilename, mediaType, extractStatus, lastError } = record;
  const text = statusText(record);
  const whole =
    extractStatus === "failed" && lastError
      ? `${processingErrorSummary(lastError, Infinity)}\n\n${technicalErrorDetails(lastError)}`
      : text;
  return (
    <li className="flex h-10 items-center gap-2.5 px-3.5 text-[12.5px]">
      <span
        aria-hidden
        className={`size-1.5 shrink-0 rounded-full bg-current ${tones[extractStatus]} ${extractStatus === "running" ? "motion-safe:animate-breathe" : ""}`}
      />
      <FileTypeIcon
        size="sm"
        name={originalFilename ?? title}
        family={mediaType === "conversation" ? "conversation" : undefined}
      />
      <button
        type="button"
        title={title}
        className="focus-ring min-w-16 cursor-pointer truncate rounded-sm text-left hover:text-accent"
        onClick={onOpen}
      >
        {title}
      </button>
      <span className="max-w-40 shrink-0 truncate text-[11px] text-hint">
        {originLabel(record)}
      </span>
      <span
        title={whole}
        className={`ml-auto max-w-65 shrink-0 truncate text-[11.5px] ${tones[extractStatus]}`}
      >
        {text}
      </span>
    </li>
  );
}

/** The records that are not done, with the ways to get them done. */
export function IngestProgress({ onOpenModels, onOpenSource }: IngestProgressProps) {
  const { t } = useTranslation("activity");
  const activity = useSourceActivity();
  const { mutate: retry, isPending } = useRetryAll();
  if (!activity) return null;
  const { counts, pending } = activity;
  const broken = pending.filter(({ extractStatus }) => BROKEN.has(extractStatus));
  const chips = Object.entries({
    running: counts.running,
    waiting: counts.waiting,
    // From the counts, since only the first of these records are listed.
    toProcess: counts.failed + counts.interrupted,
  }).filter(([, count]) => count > 0) as ["running" | "waiting" | "toProcess", number][];
  return (
    <section aria-label={t("activity.progress")} className="space-y-2.5">
      <div className="flex min-h-6.5 flex-wrap items-center gap-2 text-[11.5px]">
        <h2 className="mr-1 text-[14px] font-semibold">{t("activity.progress")}</h2>
        {chips.map(([what, count]) => (
          <span key={what} className="rounded-full bg-warning/12 px-2.5 py-0.5 text-warning">
            {t(`activity.${what}`, { count })}
          </span>
        ))}
        {!chips.length && counts.done > 0 && (
          <span className="text-success">
            {counts.done < ACTIVITY_RECORDS
              ? t("activity.allDone", { count: counts.done })
              : t("activity.newestDone", { records: counts.done })}
          </span>
        )}
        <div className="ml-auto flex gap-2">
          {counts.waiting > 0 && (
            <Button variant="pill" size="pill-sm" onClick={() => onOpenModels()}>
              {t("activity.openModels")}
            </Button>
          )}
          {broken.length > 0 && (
            <Button
              variant="pill"
              size="pill-sm"
              disabled={isPending}
              onClick={() => retry(broken.map(({ sourceId }) => sourceId))}
            >
              {t("activity.retryAll")}
            </Button>
          )}
        </div>
      </div>
      {pending.length > 0 && (
        <ul className="divide-y divide-stone rounded-card border border-stone bg-surface">
          {pending.map((record) => (
            <PendingRow
              key={record.sourceId}
              record={record}
              onOpen={() => onOpenSource(record.sourceId)}
            />
          ))}
        </ul>
      )}
    </section>
  );
}
