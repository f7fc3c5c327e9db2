import { useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { GRAPH_CARD_MAX_H } from "#window/memory";
import { Button, classes, DismissIconButton } from "#window/ui";
import { DictionaryPanel } from "./dictionary-panel.tsx";
import { useDictionaryReview, type ReviewState } from "./queries.ts";

const layouts = {
  floating: `absolute top-24 right-9 z-10 ${GRAPH_CARD_MAX_H} w-[min(480px,100%-48px)] overflow-y-auto rounded-[14px] border border-stone-strong bg-raised p-5 shadow-raised`,
  embedded: "max-w-215",
};

interface ReviewPanelProps {
  layout?: keyof typeof layouts;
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
    if (isError) return <TextButton onClick={() => void refetch()}>{t("error")}</TextButton>;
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

  return (
    <section
      aria-label={t("reviewTitle")}
      className={classes("space-y-3 text-[12px] text-hint", layouts[layout])}
    >
      <header className="flex items-center justify-between">
        <h2 className="text-[14px] font-semibold text-ink">{t("reviewTitle")}</h2>
        {layout === "floating" && onClose && (
          <DismissIconButton label={t("close")} onClick={onClose} />
        )}
      </header>
      <p className="leading-5">{t("reviewHint")}</p>
      {reviewSourceId && (
        <div className="flex items-center gap-3">
          <span className="truncate">
            {[t("sourceContext"), record?.title].filter(Boolean).join(" · ")}
          </span>
          {onClearReviewSource && (
            <TextButton onClick={onClearReviewSource}>{t("showAllSources")}</TextButton>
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
    </section>
  );
}

function TextButton({ onClick, children }: { onClick: () => void; children: string }) {
  return (
    <Button
      variant="link"
      size="inline"
      className="text-[12px] font-normal"
      onClick={() => onClick()}
    >
      {children}
    </Button>
  );
}

interface ReviewControlProps extends Omit<ReviewPanelProps, "onClose"> {
  open: boolean;
  onChange: (isOpen: boolean) => void;
}

export function MemoryReviewControl({ open, onChange, ...panel }: ReviewControlProps) {
  return open && <GraphReviewPanel {...panel} onClose={() => onChange(false)} />;
}
