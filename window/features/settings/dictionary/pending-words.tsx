import { ChevronsRight, FileText } from "lucide-react";
import { memo, useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { DictionaryCard } from "#api";
import {
  DictionaryRow,
  pendingGroups,
  pendingMatches,
  useDictionaryReview,
  useSkipDictionaryCards,
  waitingRecords,
} from "#window/dictionary";
import { Button, Checkbox, classes, ReadFailure, Skeleton } from "#window/ui";
import { Hint } from "../page-parts.tsx";

const isSkippable = (card: DictionaryCard) => waitingRecords(card).length > 0;

/** The words that wait for the user, by record. `search` is trimmed. */
export const PendingWords = memo(function PendingWords({ search }: { search: string }) {
  const { t } = useTranslation("settings", { keyPrefix: "dictionaryPage" });
  const { t: ofReview } = useTranslation("graph", { keyPrefix: "graph.growth" });
  const { data, error } = useDictionaryReview();
  const skip = useSkipDictionaryCards();
  /** The entries picked for a bulk skip, hidden ones too; null outside of one. */
  const [picked, setPicked] = useState<ReadonlySet<string> | null>(null);

  const cards = data?.items ?? [];
  const shown = cards.filter((card) => pendingMatches(card, search.toLowerCase()));
  const selectable = shown.filter(isSkippable);
  const chosen = selectable.filter(({ entryId }) => picked?.has(entryId));
  const count = search ? shown.length : (data?.total ?? 0);

  const selectionOf = (card: DictionaryCard) =>
    picked
      ? {
          checked: picked.has(card.entryId),
          disabled: !isSkippable(card),
          onCheckedChange: () => setPicked(picked.symmetricDifference(new Set([card.entryId]))),
        }
      : undefined;

  function body(): ReactNode {
    if (error) return <ReadFailure error={error} />;
    if (!data) return [0, 1, 2].map((bar) => <Skeleton key={bar} className="h-9" />);
    if (!cards.length) return <Hint>{t("pendingEmpty")}</Hint>;
    if (!shown.length) return <Hint>{t("noMatch", { q: search })}</Hint>;
    return pendingGroups(shown).map((group) => (
      <div key={group.sourceId} className="rounded-card border border-stone bg-surface px-3.5 pt-3">
        <h3
          title={group.title ?? undefined}
          className="flex items-center gap-2 text-[12px] text-hint"
        >
          <FileText size={13} aria-hidden className="shrink-0" />
          <span className="truncate">{group.title ?? t("unlinked")}</span>
        </h3>
        <ul>
          {group.cards.map((card) => (
            <DictionaryRow
              key={card.entryId}
              card={card}
              sourceContext={group.sourceId ?? undefined}
              onSkip={() => skip.mutate([card])}
              skipDisabled={skip.isPending || !isSkippable(card)}
              selection={selectionOf(card)}
            />
          ))}
        </ul>
      </div>
    ));
  }

  const pickAll = (isTicked: boolean) =>
    setPicked(new Set(isTicked ? selectable.map(({ entryId }) => entryId) : []));

  return (
    <section className="space-y-2.5">
      <header className="flex min-h-7 flex-wrap items-center gap-3 text-[12px]">
        <h2
          className={classes(
            "mr-auto font-mono text-[11px] font-bold tracking-[0.14em]",
            count > 0 ? "text-error" : "text-hint",
          )}
        >
          {t("pending", { replace: { count: data ? count : "—" } })}
        </h2>
        {picked ? (
          <BulkSkip
            selectable={selectable.length}
            chosen={chosen.length}
            busy={skip.isPending}
            onPickAll={pickAll}
            onCancel={() => setPicked(null)}
            onSkip={() => skip.mutate(chosen, { onSuccess: () => setPicked(null) })}
          />
        ) : (
          selectable.length > 0 && (
            <Button
              variant="text-accent"
              size="inline"
              className="gap-1 text-[12px]"
              onClick={() => pickAll(false)}
            >
              <ChevronsRight size={13} aria-hidden />
              {t("batchSkip")}
            </Button>
          )
        )}
      </header>
      {body()}
      {data && data.total > cards.length && (
        <Hint>{ofReview("reviewLoaded", { shown: cards.length, total: data.total })}</Hint>
      )}
    </section>
  );
});

interface BulkSkipProps {
  selectable: number;
  chosen: number;
  busy: boolean;
  onPickAll: (isTicked: boolean) => void;
  onCancel: () => void;
  onSkip: () => void;
}

function BulkSkip({ selectable, chosen, busy, onPickAll, onCancel, onSkip }: BulkSkipProps) {
  const { t } = useTranslation(["settings", "common"]);
  return (
    <>
      <label className="flex cursor-pointer items-center gap-1.5">
        <Checkbox
          checked={chosen > 0 && chosen === selectable}
          disabled={selectable === 0}
          onCheckedChange={onPickAll}
        />
        {t("dictionaryPage.selectAll")}
      </label>
      <span className="text-hint">{t("dictionaryPage.picked", { count: chosen })}</span>
      <Button
        variant="text-ink"
        size="inline"
        className="text-[12px]"
        disabled={busy}
        onClick={onCancel}
      >
        {t("common:cancel")}
      </Button>
      <Button
        variant="pill-primary"
        size="pill-sm"
        disabled={busy || chosen === 0}
        onClick={onSkip}
      >
        {t("dictionaryPage.skip")}
      </Button>
    </>
  );
}
