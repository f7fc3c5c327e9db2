import { useCallback } from "react";
import { useTranslation } from "react-i18next";
import type { SourceListItem } from "#api";
import { processingErrorSummary, progressPercent } from "#window/lib";
import { ErrorState, FileTypeIcon, InfiniteSentinel, Tooltip } from "#window/ui";
import { useRecords } from "./use-records.ts";

const tones: Partial<Record<SourceListItem["extractStatus"], string>> = {
  queued: "text-accent",
  running: "text-accent",
  waiting: "text-warning",
  interrupted: "text-warning",
  failed: "text-error",
};

function RecordRow({ record }: { record: SourceListItem }) {
  const { t } = useTranslation(["sidebar", "common"]);
  const { title, originalFilename, mediaType, extractStatus, windows, lastError } = record;
  const percent = extractStatus === "running" ? progressPercent(windows) : null;
  return (
    <li className="flex items-center gap-2.5 px-2.5 py-1.25">
      <FileTypeIcon
        size="sm"
        name={originalFilename ?? title}
        kind={mediaType}
        family={mediaType === "conversation" ? mediaType : undefined}
      />
      <span className="min-w-0 flex-1 truncate text-paper" title={title}>
        {title || t("common:unnamed")}
      </span>
      <Tooltip content={processingErrorSummary(lastError)} side="left">
        <span
          className={`shrink-0 text-[11.5px] tabular-nums ${tones[extractStatus] ?? "text-hint"}`}
        >
          {t(`sourceList.status.${extractStatus}`)}
          {percent !== null && ` ${percent}%`}
        </span>
      </Tooltip>
    </li>
  );
}

/** Every record of the library with how far it is read. */
export function RecordList() {
  const { t } = useTranslation("sidebar");
  const { data, error, hasNextPage, isFetching, fetchNextPage, refetch } = useRecords();
  const showMore = useCallback(() => void fetchNextPage(), [fetchNextPage]);
  const records = data?.pages.flatMap(({ items }) => items) ?? [];

  return (
    <section aria-labelledby="records" className="flex min-h-0 flex-1 flex-col">
      <h2 id="records" className="flex items-baseline gap-2 px-2.5 pb-1 text-[12px] text-hint">
        {t("sidebar.sides.record")}
        {data && <span className="tabular-nums">{data.pages[0]?.total ?? records.length}</span>}
      </h2>
      {error && !data && (
        <ErrorState
          className="px-2.5 py-2"
          variant="inline"
          error={error}
          onRetry={() => refetch({ throwOnError: true })}
        />
      )}
      {data && !records.length && (
        <p className="px-2.5 py-1 text-[12px] text-hint">{t("sourceList.emptyTitle")}</p>
      )}
      <div className="-mr-3 overflow-y-auto pr-3 pb-4">
        <ul>
          {records.map((record) => (
            <RecordRow key={record.sourceId} record={record} />
          ))}
        </ul>
        <InfiniteSentinel enabled={hasNextPage && !isFetching} onVisible={showMore} />
      </div>
    </section>
  );
}
