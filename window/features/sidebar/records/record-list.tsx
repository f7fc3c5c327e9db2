/*
 * Shows the library's records by kind, search text and time range, and loads further pages as the
 * user scrolls. Loaded records are filtered by range and sorted by urgency, then `Rows` draws the
 * slice near the viewport. Images take another path: the parent's `imageGrid` draws them, and only
 * the strip is shared. The range lives in a module-level store that `RangeHead` writes and
 * `SourceList` reads.
 */
import { memo, useMemo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SourceListItem } from "#api";
import { Store, useFailure, useStore } from "#window/lib";
import { sourceStatus, useIsPartial, useSources, type SourceKindFilter } from "#window/records";
import {
  Button,
  InfiniteSentinel,
  ListEmpty,
  ListError,
  ListSkeleton,
  useLongList,
} from "#window/ui";
import { LIST_AREA } from "../list-area.ts";
import {
  inRange,
  rangeMayContinue,
  rangeStart,
  sortSources,
  SOURCE_RANGES,
  type SourceRange,
} from "./list-rules.ts";
import { QueueStrip } from "./queue-strip.tsx";
import { ROW_HEIGHT, SourceRow } from "./record-row.tsx";

/** Outlives the list: a look at the chats doesn't reset it. */
const sourceRange = new Store<SourceRange>("all");

/**
 * Needs no props: setting the store is enough to make `SourceList` filter anew.
 */
function RangeHead() {
  const { t } = useTranslation("sidebar");
  const current = useStore(sourceRange);
  return (
    <div className="flex items-center justify-between py-2 pr-3 pl-4.5">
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

interface Selection {
  selectedId: string | undefined;
  onSelect: (sourceId: string) => void;
}

interface RowsProps extends Selection {
  records: readonly SourceListItem[];
  /** Scrolls along above the rows, as `children` do below them. */
  head: ReactNode;
  children: ReactNode;
}

/** Thousands of records may be loaded; only those in sight are drawn. */
function Rows({ records, selectedId, onSelect, head, children }: RowsProps) {
  // As high as the whole screen, so that enlarging the window doesn't render the list again.
  const tallest = Math.max(innerHeight, screen.height);
  // The hook works from a fixed `ROW_HEIGHT`, so a row of another height would put the slice out
  // of step with the scroll position. `style` goes on the list that holds just the slice from
  // `first` up to, but not including, `end`.
  const { first, end, style, onScroll } = useLongList(records.length, ROW_HEIGHT, tallest);
  return (
    <div className={`${LIST_AREA} [overflow-anchor:none]`} onScroll={onScroll}>
      {head}
      <ul style={style}>
        {records.slice(first, end).map((item) => (
          <SourceRow
            key={item.sourceId}
            item={item}
            selected={item.sourceId === selectedId}
            onSelect={onSelect}
          />
        ))}
      </ul>
      {children}
    </div>
  );
}

interface SourceListProps extends Selection {
  kind: SourceKindFilter;
  query: string;
  imageGrid: (query: string) => ReactNode;
}

/** The library's records with how far each is read. */
export const SourceList = memo(function SourceList({
  kind,
  query,
  imageGrid,
  ...selection
}: SourceListProps) {
  const { t } = useTranslation("sidebar");
  const list = useSources(kind, query);
  const { data, hasNextPage, isFetchingNextPage, fetchNextPage, refetch } = list;
  const failure = useFailure(list);
  const isPartial = useIsPartial(kind, query);
  const range = useStore(sourceRange);
  // `rangeMayContinue` must get the records in loaded order, because it takes the last one as the
  // oldest; sorting by urgency would break that. For "7d" the start is now minus 7 × 86,400,000
  // ms, so a last record captured 8 days ago ends the loading.
  const { shown, mayContinue } = useMemo(() => {
    const start = rangeStart(range);
    const loaded = data ?? [];
    return {
      shown: sortSources(loaded.filter((record) => inRange(record, start))),
      mayContinue: rangeMayContinue(loaded, start),
    };
  }, [data, range]);
  // Taken from `shown`, so the retry covers only loaded records within the range.
  const broken = shown.filter((record) => ["failed", "interrupted"].includes(sourceStatus(record)));
  const strip = <QueueStrip brokenIds={broken.map(({ sourceId }) => sourceId)} />;

  // Stands below all the hooks, so switching to or from images keeps their order.
  if (kind === "image")
    return (
      <div className={`${LIST_AREA} pt-2`}>
        {strip}
        {imageGrid(query)}
      </div>
    );

  // Tells an empty library from a choice without matches. If records are loaded but all lie
  // outside the range, `data` has a length and the text says that nothing matches.
  const isEmptyLibrary = kind === "all" && !query && !data?.length;
  // A failure replaces the rows even when data is present. The sentinel is off during a fetch, so
  // one page loads at a time, and also once the range's start has been passed. The notice about
  // partial results waits until no further page exists.
  return (
    <>
      <RangeHead />
      {failure || !data ? (
        <div className={LIST_AREA}>
          {failure ? (
            <ListError error={failure} onRetry={() => refetch({ throwOnError: true })} />
          ) : (
            <ListSkeleton variant="source" />
          )}
        </div>
      ) : (
        // Another choice of records begins at its top.
        <Rows key={`${kind} ${range} ${query}`} records={shown} head={strip} {...selection}>
          {!shown.length && (
            <ListEmpty title={t(isEmptyLibrary ? "sourceList.emptyTitle" : "sourceList.noMatch")} />
          )}
          {isPartial && !hasNextPage && <ListEmpty title={t("sourceList.partial")} />}
          <InfiniteSentinel
            enabled={hasNextPage && !isFetchingNextPage && mayContinue}
            onVisible={() => void fetchNextPage()}
          />
          {isFetchingNextPage && <ListSkeleton variant="source" rows={3} />}
        </Rows>
      )}
    </>
  );
});
