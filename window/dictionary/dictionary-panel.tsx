import { BookText, FileText } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { DictionaryCard } from "#api";
import { classes } from "#window/ui";
import { DictionaryRow, type DictionaryRowProps } from "./dictionary-row.tsx";

interface DictionaryPanelProps extends Pick<
  DictionaryRowProps,
  "variant" | "sourceId" | "onOpenSource"
> {
  cards: readonly DictionaryCard[];
  /** The record that the questions are about. */
  heading?: { title: string; meta: string };
  /** Tells beside the title how many questions are open. */
  pendingLabel?: boolean;
}

/** Questions about words, in a frame of their own. */
export function DictionaryPanel({ cards, heading, pendingLabel, ...row }: DictionaryPanelProps) {
  const { t } = useTranslation("dictionary");
  const isSkipped = row.variant === "skipped";
  const title = t(isSkipped ? "dictionary.titleSkipped" : "dictionary.title");
  return (
    <section
      aria-label={title}
      className={classes(
        "rounded-card border px-3.5 pt-3 pb-0.5",
        isSkipped ? "border-stone bg-ink/3" : "border-warning/35 bg-warning/5",
      )}
    >
      {heading && (
        <div className="mb-2 flex items-center gap-2 text-[12.5px]">
          <FileText size={13} aria-hidden className="shrink-0 text-hint" />
          <span className="truncate font-medium">{heading.title}</span>
          <span className="shrink-0 font-mono text-[10px] text-hint">{heading.meta}</span>
        </div>
      )}
      <div className="flex items-center gap-2 text-[12px]">
        <BookText size={13} aria-hidden className={isSkipped ? "text-hint" : "text-warning"} />
        <span className="font-medium">{title}</span>
        {pendingLabel && !isSkipped && <OpenCount cards={cards} />}
      </div>
      <ul>
        {cards.map((card) => (
          <DictionaryRow key={card.entryId} card={card} {...row} />
        ))}
      </ul>
    </section>
  );
}

function OpenCount({ cards }: Pick<DictionaryPanelProps, "cards">) {
  const { t } = useTranslation("dictionary");
  const { pending, skipped } = Object.groupBy(cards, ({ status }) => status);
  if (pending)
    return (
      <span className="text-[11px] text-error motion-safe:animate-breathe-text">
        {t("dictionary.pending", { count: pending.length })}
      </span>
    );
  if (!skipped)
    return <span className="text-[11px] text-success">{t("dictionary.allConfirmed")}</span>;
  return (
    <span className="text-[11px] text-hint">
      {t("dictionary.skippedCount", { count: skipped.length })}
    </span>
  );
}
