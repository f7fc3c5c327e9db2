import { useTranslation } from "react-i18next";
import type { SourceListItem } from "#api";
import { errorText, processingErrorSummary, progressPercent } from "#window/lib";
import { Button } from "#window/ui";
import { useRecords } from "./use-records.ts";

const tone: Partial<Record<SourceListItem["extractStatus"], string>> = {
  queued: "text-accent",
  running: "text-accent",
  waiting: "text-warning",
  interrupted: "text-warning",
  failed: "text-error",
};

function RecordRow({ record }: { record: SourceListItem }) {
  const { t } = useTranslation(["sidebar", "common"]);
  const { title, extractStatus, windows, lastError } = record;
  const percent = extractStatus === "running" ? progressPercent(windows) : null;
  return (
    <li className="flex items-baseline gap-4 border-b border-stone py-2.5 last:border-0">
      <span className="min-w-0 flex-1 truncate text-paper" title={title}>
        {title || t("common:unnamed")}
      </span>
      <span
        className={`shrink-0 text-[11.5px] ${tone[extractStatus] ?? "text-hint"}`}
        title={processingErrorSummary(lastError) || undefined}
      >
        {t(`sourceList.status.${extractStatus}`)}
        {percent !== null && ` ${percent}%`}
      </span>
    </li>
  );
}

/** Every record of the library with how far it is read. */
export function RecordList() {
  const { t } = useTranslation(["sidebar", "common"]);
  const { data, error, hasNextPage, isFetchingNextPage, fetchNextPage, refetch } = useRecords();
  const records = data?.pages.flatMap(({ items }) => items) ?? [];
  const total = data?.pages.at(-1)?.total ?? records.length;

  return (
    <section aria-labelledby="records">
      <h2 id="records" className="mb-1 flex items-baseline gap-2 text-[12px] text-hint">
        {t("sidebar.sides.record")}
        {data && <span className="tabular-nums">{total}</span>}
      </h2>
      {error && !data && (
        <p role="alert" className="flex items-center gap-3 py-2.5 text-error">
          {errorText(error)}
          <Button variant="pill" size="pill-sm" onClick={() => void refetch()}>
            {t("common:retry")}
          </Button>
        </p>
      )}
      {data && !records.length && <p className="py-2.5 text-hint">{t("sourceList.emptyTitle")}</p>}
      <ul>
        {records.map((record) => (
          <RecordRow key={record.sourceId} record={record} />
        ))}
      </ul>
      {hasNextPage && (
        <Button
          className="mt-3"
          variant="pill"
          size="pill"
          disabled={isFetchingNextPage}
          onClick={() => void fetchNextPage()}
        >
          {t("common:more")}
        </Button>
      )}
    </section>
  );
}
