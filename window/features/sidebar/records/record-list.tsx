import { memo, useMemo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Store, useStore } from "#window/lib";
import { sourceStatus, useSources, type SourceKindFilter } from "#window/records";
import { Button, InfiniteSentinel, ListEmpty, ListError, ListSkeleton } from "#window/ui";
import {
  inRange,
  rangeMayContinue,
  rangeStart,
  sortSources,
  SOURCE_RANGES,
  type SourceRange,
} from "./list-rules.ts";
import { QueueStrip } from "./queue-strip.tsx";
import { SourceRow } from "./record-row.tsx";

/** Outlives the list: a look at the chats doesn't reset it. */
const sourceRange = new Store<SourceRange>("all");

function RangeHead() {
  const { t } = useTranslation("sidebar");
  const current = useStore(sourceRange);
  return (
    <div className="sticky top-0 z-1 flex items-center justify-between bg-surface py-2 pl-2.5">
      <h2 className="text-[12px] text-hint">{t("sourceList.head")}</h2>
      <div role="group" aria-label={t("sourceList.rangeLabel")} className="flex">
        {SOURCE_RANGES.map((range) => (
          <Button
            key={range}
            variant="range"
            size="filter-xs"
            className="px-2 py-0.5"
            aria-pressed={range === current}
            data-active={range === current}
            onClick={() => sourceRange.set(range)}
          >
            {t(`sourceList.range.${range}`)}
          </Button>
        ))}
      </div>
    </div>
  );
}

interface SourceListProps {
  kind: SourceKindFilter;
  query: string;
  selectedId: string | undefined;
  onSelect: (sourceId: string) => void;
  imageGrid: ((query: string) => ReactNode) | undefined;
}

/** The library's records with how far each is read. */
export const SourceList = memo(function SourceList({
  kind,
  query,
  selectedId,
  onSelect,
  imageGrid,
}: SourceListProps) {
  const { t } = useTranslation("sidebar");
  const { data, error, hasNextPage, isFetchingNextPage, fetchNextPage, refetch } = useSources(
    kind,
    query,
  );
  const range = useStore(sourceRange);
  const { shown, mayContinue } = useMemo(() => {
    const start = rangeStart(range);
    const loaded = data ?? [];
    return {
      shown: sortSources(loaded.filter((record) => inRange(record, start))),
      mayContinue: rangeMayContinue(loaded, start),
    };
  }, [data, range]);
  const broken = shown.filter((record) => ["failed", "interrupted"].includes(sourceStatus(record)));
  const strip = <QueueStrip brokenIds={broken.map(({ sourceId }) => sourceId)} />;

  if (kind === "image" && imageGrid)
    return (
      <div className="pt-2">
        {strip}
        {imageGrid(query)}
      </div>
    );

  function content() {
    if (error) return <ListError error={error} onRetry={() => refetch({ throwOnError: true })} />;
    if (!data) return <ListSkeleton variant="source" />;
    const isEmptyLibrary = kind === "all" && !query && !data.length;
    return (
      <>
        {strip}
        {!shown.length && (
          <ListEmpty title={t(isEmptyLibrary ? "sourceList.emptyTitle" : "sourceList.noMatch")} />
        )}
        <ul>
          {shown.map((item) => (
            <SourceRow
              key={item.sourceId}
              item={item}
              selected={item.sourceId === selectedId}
              onSelect={onSelect}
            />
          ))}
        </ul>
        <InfiniteSentinel
          enabled={hasNextPage && !isFetchingNextPage && mayContinue}
          onVisible={() => void fetchNextPage()}
        />
        {isFetchingNextPage && <ListSkeleton variant="source" rows={3} />}
      </>
    );
  }
  return (
    <>
      <RangeHead />
      {content()}
    </>
  );
});
