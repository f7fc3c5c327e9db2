import { useTranslation } from "react-i18next";
import type { SourceListItem } from "#api";
import { sourceStatus, type SourceStatus } from "#window/records";
import { classes, InfiniteSentinel, ListEmpty, ListError, Skeleton } from "#window/ui";
import { Thumbnail } from "./thumbnail.tsx";
import { useGallery } from "./use-gallery.ts";

const COLUMNS = "grid grid-cols-3 gap-2";

const DOT: Partial<Record<SourceStatus, string>> = {
  pending: "bg-error shadow-[0_0_6px_var(--error)] motion-safe:animate-breathe",
  running: "bg-warning motion-safe:animate-breathe",
  waiting: "bg-warning/60",
  failed: "bg-error",
  interrupted: "bg-hint",
};

/** A model that sees no pictures is a matter of settings, not a failure of the record. */
function dotOf(item: SourceListItem): string | undefined {
  const status = sourceStatus(item);
  return status === "failed" && item.failKind === "vision_unsupported" ? "bg-warning" : DOT[status];
}

interface ImageGridProps {
  query: string;
  selectedId: string | undefined;
  onOpen: (sourceId: string) => void;
}

export function ImageGrid({ query, selectedId, onOpen }: ImageGridProps) {
  const { t } = useTranslation("gallery");
  const { list, items, total, canLoadMore, loadMore } = useGallery(query);
  if (list.error)
    return <ListError error={list.error} onRetry={() => list.refetch({ throwOnError: true })} />;
  // The placeholders stand where the pictures will, below the line of their count.
  if (!list.data)
    return (
      <div className="px-1 pt-4">
        <GridSkeleton rows={2} />
      </div>
    );
  if (items.length === 0 && query.trim()) return <ListEmpty title={t("gallery.noMatch")} />;
  if (items.length === 0)
    return <ListEmpty title={t("gallery.emptyTitle")} subtitle={t("gallery.emptySubtitle")} />;
  return (
    <div className="px-1">
      <p className="pb-2 text-[11px] leading-4 text-hint">{t("gallery.count", { count: total })}</p>
      <div className={COLUMNS}>
        {items.map((item) => (
          <Thumbnail
            key={item.sourceId}
            item={item}
            active={item.sourceId === selectedId}
            onClick={() => onOpen(item.sourceId)}
          >
            <span className="absolute inset-x-0 bottom-0 truncate bg-linear-to-t from-black/75 to-transparent px-1.5 pt-3 pb-1 text-left text-[10px] text-white">
              {item.title}
            </span>
            <span
              className={classes("absolute top-1.5 right-1.5 size-1.5 rounded-full", dotOf(item))}
            />
          </Thumbnail>
        ))}
      </div>
      <InfiniteSentinel enabled={canLoadMore} onVisible={loadMore} />
      {list.isFetchingNextPage && <GridSkeleton rows={1} />}
    </div>
  );
}

function GridSkeleton({ rows }: { rows: number }) {
  const { t } = useTranslation("common");
  return (
    <div role="status" aria-busy aria-label={t("loading")} className={classes(COLUMNS, "pt-2")}>
      {Array.from({ length: rows * 3 }, (_, cell) => (
        <Skeleton key={cell} className="aspect-square rounded-card" />
      ))}
    </div>
  );
}
