import { useQueryClient } from "@tanstack/react-query";
import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { IngestItem } from "#harness";
import { ensureIngestTracked, useSourceStatus } from "#window/lib";
import { Button, classes, lazily } from "#window/ui";
import { useEngineText } from "../engine-label.ts";
import { CardRows, LINE, type RecordLinks } from "./card-rows.tsx";
import { canRetry, cardPhase, cardRows, pendingWords } from "./card-state.ts";
import { FILLS, PhaseBar } from "./phase-bar.tsx";
import { useRetryAll } from "./use-retry-all.ts";
import { Verdict } from "./verdict.tsx";

const CardWords = lazily(async () => (await import("./card-words.tsx")).CardWords);

/** Shows live how files or a chat become memories. It knows records, not jobs: a restart changes nothing. */
export function IngestCard({ item, ...links }: RecordLinks & { item: IngestItem }) {
  const { t } = useTranslation("agent");
  const client = useQueryClient();
  const { origin, sources, duplicates } = item;
  const ids = useMemo(
    () => [...sources, ...duplicates].map(({ sourceId }) => sourceId),
    [sources, duplicates],
  );
  const { data } = useSourceStatus(ids);
  const rows = cardRows(sources, data);
  const phase = cardPhase(rows, item);
  const engine = useEngineText(rows.find(({ status }) => status?.engine)?.status?.engine);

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
  const words = pendingWords(rows);

  return (
    <section
      aria-label={t("ingest.cleanup")}
      className={classes(
        "@container w-1/2 max-w-200 min-w-[min(520px,100%)] overflow-hidden rounded-card border border-stone bg-surface",
        phase === "failed" && "border-error/45",
      )}
    >
      <header className={classes(LINE, "h-9")}>
        <span aria-hidden className={classes("size-1.5 shrink-0 rounded-full", FILLS[phase])} />
        <span className="shrink-0 font-medium text-ink">{t("ingest.cleanup")}</span>
        <span className="shrink-0 text-hint">
          {origin === "session"
            ? t("ingest.thisChat")
            : sources.length > 0 && t("ingest.itemsN", { count: sources.length })}
        </span>
        <Verdict item={item} rows={rows} phase={phase} jobId={jobId} />
      </header>
      {engine && <p className="-mt-1.5 truncate pr-3 pb-2 pl-7 text-[11px] text-hint">{engine}</p>}
      {rows.length > 0 && <PhaseBar rows={rows} />}
      <CardRows
        item={item}
        rows={rows}
        missing={data?.missing ?? []}
        onRetry={isPending ? undefined : (id) => retry([id])}
        {...links}
      />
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
      {words.length > 0 && <CardWords cards={words} onOpenSource={links.onOpenSource} />}
    </section>
  );
}
