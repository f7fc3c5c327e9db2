import { useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { CardLink, FloatingCard } from "#window/memory";
import { Button } from "#window/ui";
import { DictionaryPanel } from "./dictionary-panel.tsx";
import { useDictionaryReview, type ReviewState } from "./queries.ts";

interface ReviewPanelProps {
  layout?: "floating" | "embedded";
  /** Shows only this record's words. */
  reviewSourceId?: string | undefined;
  onClose?: () => void;
  onOpenSource: (sourceId: string) => void;
  onClearReviewSource?: () => void;
}

/** The words that wait for the user, and those that were skipped. */
export function GraphReviewPanel(props: ReviewPanelProps) {
  const { layout = "floating", reviewSourceId, onClose, onOpenSource, onClearReviewSource } = props;
  const { t } = useTranslation("graph", { keyPrefix: "graph.growth" });
  const [tab, setTab] = useState<ReviewState>("pending");
  const { data, isError, refetch } = useDictionaryReview(tab, reviewSourceId);
  const record = data?.items
    .flatMap(({ sources }) => sources)
    .find(({ sourceId }) => sourceId === reviewSourceId);

  function body(): ReactNode {
    if (isError) return <CardLink onClick={() => void refetch()}>{t("error")}</CardLink>;
    if (!data) return <p>…</p>;
    const { items, total } = data;
    if (!items.length) return <p>{t(tab === "skipped" ? "skippedEmpty" : "reviewEmpty")}</p>;
    return (
      <>
        <div className="text-ink">
          <DictionaryPanel
            cards={items}
            variant={tab}
            sourceId={reviewSourceId}
            onOpenSource={onOpenSource}
          />
        </div>
        {total > items.length && <p>{t("reviewLoaded", { shown: items.length, total })}</p>}
      </>
    );
  }

  const content = (
    <div className="space-y-3 text-[12px] text-pretty text-hint">
      <h2 className="pr-6 text-[15px] leading-5.5 font-semibold text-ink">{t("reviewTitle")}</h2>
      <p className="leading-5">{t("reviewHint")}</p>
      {reviewSourceId && (
        <div className="flex items-center gap-3">
          <span className="truncate">
            {[t("sourceContext"), record?.title].filter(Boolean).join(" · ")}
          </span>
          {onClearReviewSource && (
            <CardLink className="shrink-0" onClick={() => onClearReviewSource()}>
              {t("showAllSources")}
            </CardLink>
          )}
        </div>
      )}
      <div className="flex gap-2">
        {(["pending", "skipped"] as const).map((state) => (
          <Button
            key={state}
            variant="filter"
            size="filter"
            data-active={state === tab}
            aria-pressed={state === tab}
            onClick={() => setTab(state)}
          >
            {t(`${state}Tab`)}
            {data && ` · ${data[`${state}Total`]}`}
          </Button>
        ))}
      </div>
      {body()}
    </div>
  );
  return layout === "floating" ? (
    <FloatingCard label={t("reviewTitle")} className="w-120" onClose={onClose}>
      {content}
    </FloatingCard>
  ) : (
    <section aria-label={t("reviewTitle")} className="max-w-215 [&_h2]:text-[14px]">
      {content}
    </section>
  );
}
