import { useQueryClient } from "@tanstack/react-query";
import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { IngestItem } from "#harness";
import { ensureIngestTracked, useSourceStatus } from "#window/lib";
import { Button, classes, ErrorDetails, FileTypeIcon, type FileFamily } from "#window/ui";
import { canRetry, cardPhase, cardRows, type CardRow, type RowPhase } from "./card-state.ts";
import { RowStatus } from "./row-status.tsx";
import { useRetryAll } from "./use-retry-all.ts";
import { Verdict } from "./verdict.tsx";

const pulsing = "bg-warning motion-safe:animate-breathe";
const fills: Record<RowPhase, string> = {
  gone: "bg-stone-strong",
  loading: "bg-stone-strong",
  running: pulsing,
  waiting: "bg-warning/45",
  done: "bg-success",
  undescribed: "bg-warning",
  failed: "bg-error",
};

const line = "flex min-h-7 items-center gap-2.5 px-3 py-1 text-[12px]";
const state = "ml-auto shrink-0 text-right text-[11.5px] text-hint";

interface SourceRowProps {
  row: CardRow;
  family: FileFamily | undefined;
  /** Absent while records of this card are being sent for another reading. */
  onRetry: (() => void) | undefined;
}

function SourceRow({ row, family, onRetry }: SourceRowProps) {
  const { t } = useTranslation("common");
  const { title, status } = row;
  return (
    <li className="transition-colors hover:bg-ink/3">
      <div className={line}>
        <FileTypeIcon
          size="sm"
          name={status?.originalFilename ?? title}
          family={family ?? (status?.mediaType === "image" ? "image" : undefined)}
        />
        <span className="min-w-0 flex-1 truncate text-ink" title={title}>
          {title}
        </span>
        <span className={classes(state, "max-w-3/5 min-w-0 truncate")}>
          <RowStatus row={row} />
        </span>
        {onRetry && canRetry(row) && (
          <Button variant="text-accent" size="inline" className="text-[11.5px]" onClick={onRetry}>
            {t("retry")}
          </Button>
        )}
      </div>
      {status?.extractStatus === "failed" && status.lastError && (
        <div className="px-3 pb-2 pl-11">
          <ErrorDetails error={status.lastError} />
        </div>
      )}
    </li>
  );
}

/** Shows live how files or a chat become memories. It knows records, not jobs: a restart changes nothing. */
export function IngestCard({ item }: { item: IngestItem }) {
  const { t } = useTranslation("agent");
  const client = useQueryClient();
  const { origin, sources, duplicates, rejected } = item;
  const ids = useMemo(() => sources.map(({ sourceId }) => sourceId), [sources]);
  const { data } = useSourceStatus(ids);
  const rows = cardRows(sources, data);
  const phase = cardPhase(rows, item);

  const [jobId, setJobId] = useState(item.jobId);
  const isRunning = phase === "running";
  useEffect(() => {
    if (isRunning && jobId) ensureIngestTracked(client, jobId);
  }, [client, isRunning, jobId]);

  const { mutate, isPending } = useRetryAll();
  const retry = (sourceIds: string[]) =>
    mutate(sourceIds, {
      onSuccess({ jobId, accepted }) {
        if (accepted.length) setJobId(jobId);
      },
    });
  const broken = rows.filter(canRetry);
  const family = origin === "session" ? "conversation" : undefined;

  return (
    <section
      aria-label={t("ingest.cleanup")}
      className={classes(
        "@container w-1/2 max-w-200 min-w-[min(440px,100%)] overflow-hidden rounded-card border border-stone bg-surface",
        phase === "failed" && "border-error/45",
      )}
    >
      <header className={classes(line, "min-h-9")}>
        <span aria-hidden className={classes("size-1.5 shrink-0 rounded-full", fills[phase])} />
        <span className="shrink-0 font-medium text-ink">{t("ingest.cleanup")}</span>
        <span className="shrink-0 text-hint">
          {origin === "session"
            ? t("ingest.thisChat")
            : t("ingest.itemsN", { count: sources.length })}
        </span>
        <Verdict item={item} rows={rows} phase={phase} jobId={jobId} />
      </header>
      {rows.length > 0 && (
        <div aria-hidden className="flex gap-px px-3 pb-1.5">
          {rows.map((row) => (
            <span
              key={row.sourceId}
              className={classes("h-0.75 flex-1 rounded-full", fills[row.phase])}
            />
          ))}
        </div>
      )}
      <ul className="max-h-80 overflow-y-auto pb-1">
        {rows.map((row) => (
          <SourceRow
            key={row.sourceId}
            row={row}
            family={family}
            onRetry={isPending ? undefined : () => retry([row.sourceId])}
          />
        ))}
        {duplicates.map(({ sourceId, title }) => (
          <li key={sourceId} className={line}>
            <FileTypeIcon size="sm" name={title} family={family} />
            <span className="min-w-0 flex-1 truncate text-ink">{title}</span>
            <span className={state}>{t("ingest.duplicate")}</span>
          </li>
        ))}
        {rejected.map(({ filename, reason }, index) => (
          // Names repeat, and the list never changes.
          <li key={index} className={classes(line, "opacity-75")}>
            <FileTypeIcon size="sm" name={filename} />
            <span className="min-w-0 flex-1 truncate text-ink">{filename}</span>
            <span
              className={classes(state, "max-w-3/5 min-w-0 truncate text-error")}
              title={reason}
            >
              {t("sourceState.rejected", { reason })}
            </span>
          </li>
        ))}
      </ul>
      {broken.length > 1 && (
        <div className="border-t border-stone px-3 py-2">
          <Button
            variant="pill"
            size="pill-sm"
            disabled={isPending}
            onClick={() => retry(broken.map(({ sourceId }) => sourceId))}
          >
            {isPending ? t("ingest.retrying") : t("ingest.retryAll", { count: broken.length })}
          </Button>
        </div>
      )}
    </section>
  );
}
