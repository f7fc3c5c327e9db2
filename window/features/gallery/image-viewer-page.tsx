import { ChevronLeft, ChevronRight, Download } from "lucide-react";
import { useEffect, useRef, useState, type KeyboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { formatBytes, formatDateTime, isNotFound, sourceFileUrl } from "#window/lib";
import { dotted, useSourceDetail } from "#window/records";
import {
  classes,
  ErrorState,
  Button,
  DismissIconButton,
  download,
  GlassIconButton,
  NamedIconButton,
} from "#window/ui";
import { ImageViewer, ViewerStatus } from "#window/viewers";
import { Cognition } from "./cognition.tsx";
import { Filmstrip } from "./filmstrip.tsx";
import { useGallery } from "./use-gallery.ts";

interface ImageViewerPageProps {
  sourceId: string;
  /** Shows another picture in place of this one. */
  onNavigate: (sourceId: string) => void;
  onClose: () => void;
  onOpenSource: (sourceId: string) => void;
}

const arrow = (label: string, side: string) =>
  ({
    size: "control",
    title: label,
    "aria-label": label,
    className: `absolute top-1/2 -translate-y-1/2 ${side}`,
  }) as const;

export function ImageViewerPage({
  sourceId,
  onNavigate,
  onClose,
  onOpenSource,
}: ImageViewerPageProps) {
  const { t } = useTranslation(["gallery", "record", "common"]);
  const { data, error, isError, refetch } = useSourceDetail(sourceId);
  const failure = t(isNotFound(error) ? "gallery.notFound" : "record:record.loadFailed");
  const detail = isError ? undefined : data;
  const { list, items, total, loadMore } = useGallery();
  const [measured, setMeasured] = useState<{ sourceId: string; size: string }>();

  const index = items.findIndex((item) => item.sourceId === sourceId);
  const [previous, next] = index < 0 ? [] : [items[index - 1], items[index + 1]];
  const goBack = () => previous && onNavigate(previous.sourceId);
  const goOn = () => (next ? onNavigate(next.sourceId) : loadMore());

  // With every picture, also one that was chosen in the sidebar, the keys belong to the page.
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (sourceId) page.current!.focus();
  }, [sourceId]);
  function press(event: KeyboardEvent): void {
    const action = { ArrowLeft: goBack, ArrowRight: goOn, Escape: onClose }[event.key];
    if (!action || event.altKey) return;
    event.preventDefault();
    action();
  }

  const name = data?.originalFilename ?? data?.title ?? "";
  const url = sourceFileUrl(sourceId, { disposition: "inline" });
  const save = () => void download(url, name || sourceId);
  const meta = dotted(
    name,
    measured?.sourceId === sourceId && measured.size,
    formatBytes(data?.sizeBytes),
    data && t("gallery.uploadedAt", { when: formatDateTime(data.capturedAt) }),
  );
  return (
    <div ref={page} tabIndex={-1} className="flex h-full flex-col outline-none" onKeyDown={press}>
      <header className="flex items-center gap-1.5 px-6 py-2">
        <div className="min-w-0 flex-1">
          <h1 className="truncate text-[15px] font-semibold">
            {isError ? failure : (detail?.title ?? "…")}
          </h1>
          <p className="h-4 truncate font-mono text-[10.5px] text-hint">{meta}</p>
        </div>
        <NamedIconButton
          icon={Download}
          label={t("gallery.download")}
          disabled={data?.hasOriginal === false}
          onClick={save}
        />
        <Button variant="pill" size="pill-sm" onClick={() => onOpenSource(sourceId)}>
          {t("gallery.record")}
        </Button>
        <DismissIconButton label={t("common:close")} onClick={onClose} />
      </header>
      <div className="relative min-h-0 flex-1 px-12">
        {isNotFound(error) ? (
          <ViewerStatus kind="info" text={failure} />
        ) : isError ? (
          <ErrorState className="pt-24" error={error} onRetry={refetch} />
        ) : (
          <ImageViewer
            url={url}
            name={name}
            onLoad={(width, height) => setMeasured({ sourceId, size: `${width}×${height}` })}
            onDownload={detail?.hasOriginal ? save : undefined}
          />
        )}
        <GlassIconButton
          {...arrow(t("gallery.prev"), "left-4")}
          disabled={!previous}
          onClick={goBack}
        >
          <ChevronLeft size={16} aria-hidden />
        </GlassIconButton>
        <GlassIconButton
          {...arrow(t("gallery.next"), "right-4")}
          disabled={!next && !list.hasNextPage}
          onClick={goOn}
        >
          <ChevronRight size={16} aria-hidden />
        </GlassIconButton>
      </div>
      <div
        className={classes(
          "mx-6 flex min-h-13 shrink-0 items-center gap-3 border-y border-stone py-1.5",
          isError && "invisible",
        )}
      >
        {detail && <Cognition key={sourceId} detail={detail} />}
      </div>
      <Filmstrip items={items} index={index} total={total} onPick={onNavigate} />
    </div>
  );
}
