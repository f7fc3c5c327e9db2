import { useQueryClient } from "@tanstack/react-query";
import { ChevronDown } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { GraphReviewPanel } from "#window/dictionary";
import { queryKeys } from "#window/lib";
import { classes, ComposerFade, GlassIconButton, Spinner, useEscape } from "#window/ui";
import { IngestProgress } from "./ingest-progress.tsx";

/** What there is to say of the run that organises the graph: its progress, or its outcome. */
export interface Organizing {
  state: "running" | "done" | "failed";
  text: string;
}

function GraphOrganization({ state, text }: Organizing) {
  const { t } = useTranslation("activity");
  return (
    <section className="space-y-2.5">
      <h2 className="text-[14px] font-semibold">{t("activity.graphOrganization")}</h2>
      <p
        role="status"
        className={classes(
          "flex items-center gap-2.5 rounded-card border border-stone bg-surface px-3.5 py-2.5 text-[12.5px]",
          state === "failed" && "text-error",
        )}
      >
        {state === "running" && (
          <span
            aria-hidden
            className="size-1.5 shrink-0 rounded-full bg-warning motion-safe:animate-breathe"
          />
        )}
        {text}
      </p>
    </section>
  );
}

const SHOWN = [
  queryKeys.sourceActivity(),
  queryKeys.sourceLists(),
  queryKeys.dictionaryPending(),
  queryKeys.dictionarySkipped(),
];

interface ActivityPageProps {
  organizing?: Organizing | null;
  /** The files chosen in the first run are on their way into the library. */
  isPreparingFirstMemory: boolean;
  /** Shows only this record's questions. */
  reviewSourceId: string | undefined;
  onClearReviewSource: () => void;
  onClose: () => void;
  onOpenModels: () => void;
  onOpenSource: (sourceId: string) => void;
}

/** All that the library does in the background, whatever began it, and what waits for the user. */
export function ActivityPage({
  organizing,
  isPreparingFirstMemory,
  onClose,
  onOpenModels,
  ...review
}: ActivityPageProps) {
  const { t } = useTranslation("activity");
  const client = useQueryClient();
  useEscape(onClose);
  useEffect(() => {
    for (const queryKey of SHOWN) void client.invalidateQueries({ queryKey });
  }, [client]);
  return (
    <div className="relative flex h-full flex-col">
      <header className="mx-auto flex w-column items-center justify-between gap-3 pt-2 pb-4">
        <div className="min-w-0">
          <h1 className="text-[15px] font-semibold">{t("activity.title")}</h1>
          <p className="text-[11.5px] leading-5 text-hint">{t("activity.subtitle")}</p>
        </div>
        <GlassIconButton
          title={t("activity.collapse")}
          aria-label={t("activity.collapse")}
          onClick={() => onClose()}
        >
          <ChevronDown size={14} />
        </GlassIconButton>
      </header>
      <div className="min-h-0 flex-1 scroll-pb-[calc(var(--composer-h,96px)+58px)] overflow-y-auto [scrollbar-gutter:stable_both-edges]">
        <div className="mx-auto w-column space-y-8 pt-2 pb-[calc(var(--composer-h,96px)+58px)]">
          {isPreparingFirstMemory && (
            <p role="status" className="flex items-center gap-2.5 text-[12.5px] text-paper">
              <Spinner />
              {t("activity.preparingFirstMemory")}
            </p>
          )}
          {organizing && <GraphOrganization {...organizing} />}
          <IngestProgress onOpenModels={onOpenModels} onOpenSource={review.onOpenSource} />
          <GraphReviewPanel layout="embedded" {...review} />
        </div>
      </div>
      <ComposerFade />
    </div>
  );
}
