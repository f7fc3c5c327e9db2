import { useEffect, useEffectEvent } from "react";
import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import { isNotFound, ApiError, formatDateTime } from "#window/lib";
import { DictionaryPanel } from "#window/dictionary";
import { MarkdownMessage } from "#window/markdown";
import { useSourceDetail } from "#window/records";
import { ErrorState, Skeleton, useEscape } from "#window/ui";
import { Header } from "./header.tsx";
import { Links, type LinkTargets } from "./links.tsx";
import { OriginalCard } from "./original-card.tsx";
import { PageSection } from "./page-section.tsx";
import { ProcessSection } from "./process-section.tsx";
import { TagsRow } from "./tags-row.tsx";

interface DetailProps extends LinkTargets {
  /** Called with the record's id, also when the page has been left meanwhile. */
  onDeleted: (sourceId: string) => void;
  /** Opens the record's original in the file pane, at the hit if there is one. */
  onPreview: (sourceId: string, hit?: string) => void;
}

interface RecordPageProps extends DetailProps {
  sourceId: string;
  /** A cited place. The page shows no text, so it hands the place on to `onPreview`. */
  hit?: string | undefined;
  onClose: () => void;
  /** The local server can't be reached. */
  onOffline: () => void;
}

/** The page replaces what it was opened from; without this the keyboard would go on at the top bar. */
function takeLostFocus(page: HTMLElement | null): void {
  if (document.activeElement === document.body) page?.focus({ preventScroll: true });
}

export function RecordPage({ sourceId, hit, onClose, onOffline, ...actions }: RecordPageProps) {
  const { t } = useTranslation("record");
  const { data: detail, error, refetch } = useSourceDetail(sourceId);
  useEscape(onClose);

  const forward = useEffectEvent(actions.onPreview);
  useEffect(() => {
    if (hit) forward(sourceId, hit);
  }, [sourceId, hit]);
  const goOffline = useEffectEvent(onOffline);
  useEffect(() => {
    if (error instanceof ApiError && error.isNetwork) goOffline();
  }, [error]);

  function content() {
    if (isNotFound(error))
      return (
        <p role="alert" className="pt-24 text-center text-hint">
          {t("record.notFound")}
        </p>
      );
    if (error)
      return (
        <ErrorState
          className="pt-24"
          title={t("record.loadFailed")}
          error={error}
          onRetry={refetch}
        />
      );
    return detail ? <Detail detail={detail} {...actions} /> : <DetailSkeleton />;
  }

  return (
    <div
      key={sourceId}
      ref={takeLostFocus}
      tabIndex={-1}
      className="h-full overflow-y-auto outline-none [scrollbar-gutter:stable_both-edges]"
    >
      <div className="mx-auto w-column pt-8 pb-16">{content()}</div>
    </div>
  );
}

function Detail({
  detail,
  onDeleted,
  onPreview,
  ...targets
}: DetailProps & { detail: SourceDetail }) {
  const { t } = useTranslation("record");
  const summary = (detail.recordIntro || detail.summary).trim();
  return (
    <article aria-label={detail.title} className="space-y-8">
      <div className="space-y-3">
        <Header detail={detail} onDeleted={onDeleted} />
        <TagsRow detail={detail} />
      </div>
      <ProcessSection detail={detail} />
      <Questions detail={detail} />
      <PageSection label={t("record.summary")}>
        {summary ? (
          <MarkdownMessage text={summary} />
        ) : (
          <p className="text-[12px] text-hint">{t("record.noSummary")}</p>
        )}
      </PageSection>
      <Links detail={detail} {...targets} />
      <OriginalCard detail={detail} onOpen={() => onPreview(detail.sourceId)} />
    </article>
  );
}

/** The record's questions about words, while any of them is open. */
function Questions({ detail }: { detail: SourceDetail }) {
  const { t } = useTranslation("record");
  const { sourceId, title, capturedAt, dictionary, pendingDictionaryCount } = detail;
  const cards = dictionary.filter(({ status }) => status !== "skipped");
  if (pendingDictionaryCount === 0 || !cards.some(({ status }) => status === "pending"))
    return null;
  const heading = { title, meta: formatDateTime(capturedAt) };
  return (
    <section aria-label={t("record.dictionaryCard")}>
      <DictionaryPanel cards={cards} heading={heading} pendingLabel sourceId={sourceId} />
    </section>
  );
}

function DetailSkeleton() {
  return (
    <div aria-busy>
      <Skeleton className="h-6 w-2/5" />
      <Skeleton className="mt-3 h-3 w-3/5" />
      <div className="mt-4 flex gap-3">
        <Skeleton className="h-3 w-12" />
        <Skeleton className="h-3 w-16" />
      </div>
      <Skeleton className="mt-10 h-2.5 w-20" />
      <div className="mt-4 grid grid-cols-3 gap-6">
        <Skeleton className="h-9" />
        <Skeleton className="h-9" />
        <Skeleton className="h-9" />
      </div>
      <Skeleton className="mt-10 h-2.5 w-16" />
      <Skeleton className="mt-4 h-3" />
      <Skeleton className="mt-3 h-3 w-4/5" />
    </div>
  );
}
