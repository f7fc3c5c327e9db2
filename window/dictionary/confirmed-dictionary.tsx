import { Pencil } from "lucide-react";
import { memo, useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { DictionaryCard } from "#api";
import {
  Button,
  confirm,
  GhostIconButton,
  ReadFailure,
  Section,
  Skeleton,
  toast,
} from "#window/ui";
import { meaningAnswer } from "./cards.ts";
import { useAnswerDictionary, useRemoveDictionary } from "./changes.ts";
import { DictionaryEditForm } from "./edit-form.tsx";
import { useConfirmedDictionary } from "./queries.ts";
import { Aliases } from "./word-marks.tsx";

const note = (text: string) => <p className="text-[12px] text-hint">{text}</p>;

/** The words that the user has explained. `query` is trimmed. */
export function ConfirmedDictionary({ query = "" }: { query?: string }) {
  const { t } = useTranslation(["dictionary", "common", "graph"]);
  const { data, error, isPending } = useConfirmedDictionary(query);
  const { items: cards, total } = data ?? { items: [], total: 0 };
  const count = isPending || error ? "—" : total;

  function body(): ReactNode {
    if (isPending) return [0, 1].map((bar) => <Skeleton key={bar} className="h-8" />);
    if (error) return <ReadFailure error={error} />;
    if (!cards.length)
      return note(
        query
          ? t("dictionary.noMatch", { q: query })
          : `${t("dictionary.confirmedEmpty")} · ${t("dictionary.confirmedEmptySub")}`,
      );
    return (
      <>
        <ul className="divide-y divide-stone">
          {cards.map((card) => (
            <ConfirmedRow key={card.entryId} card={card} />
          ))}
        </ul>
        {total > cards.length &&
          note(t("graph:graph.growth.reviewLoaded", { shown: cards.length, total }))}
      </>
    );
  }

  return (
    <Section title={t("dictionary.confirmedHeader", { replace: { count } })}>{body()}</Section>
  );
}

const ConfirmedRow = memo(function ConfirmedRow({ card }: { card: DictionaryCard }) {
  const { t } = useTranslation(["dictionary", "common"]);
  const [isEditing, setIsEditing] = useState(false);
  const [meaning] = card.candidates;
  return (
    <li aria-label={card.term} className="space-y-1.5 py-2">
      <div className="flex items-center gap-2 text-[12.5px]">
        <span className="min-w-0 flex-1 wrap-anywhere">
          <span className="font-medium">{card.term}</span>
          <span className="mx-2 text-hint">＝</span>
          {meaning?.name || t("dictionary.noTarget")}
          {meaning?.hint && <span className="ml-2 text-[11px] text-hint">{meaning.hint}</span>}
        </span>
        <GhostIconButton
          title={t("common:edit")}
          aria-label={`${t("common:edit")} · ${card.term}`}
          aria-expanded={isEditing}
          onClick={() => setIsEditing(!isEditing)}
        >
          <Pencil size={12} aria-hidden />
        </GhostIconButton>
      </div>
      <Aliases aliases={card.aliases} />
      {isEditing && <MeaningEditor card={card} onClose={() => setIsEditing(false)} />}
    </li>
  );
});

function MeaningEditor({ card, onClose }: { card: DictionaryCard; onClose: () => void }) {
  const { t } = useTranslation(["dictionary", "common"]);
  const answer = useAnswerDictionary();
  const removal = useRemoveDictionary();
  const { term } = card;
  const [meaning, ...alternatives] = card.candidates;

  function save(text: string, nodeId: string | undefined): void {
    const changed = meaningAnswer(card, text, nodeId);
    const isSame = text === meaning?.name && changed.targetNodeId === (meaning.nodeId || undefined);
    if (isSame) onClose();
    else
      answer.mutate(changed, {
        onSuccess() {
          onClose();
          toast(t("dictionary.updated"), "success");
        },
      });
  }

  async function askToDelete(): Promise<void> {
    const title = t("dictionary.deleteTitle", { term });
    if (await confirm({ title, description: t("dictionary.deleteDesc") }))
      removal.mutate(card.entryId);
  }

  return (
    <>
      <DictionaryEditForm
        label={t("dictionary.meaningInput", { term })}
        prefix={`${term} ＝`}
        initialValue={meaning?.name}
        placeholder={t("dictionary.newMeaning")}
        candidates={alternatives}
        busy={answer.isPending}
        onSave={save}
        onCancel={onClose}
      />
      <Button
        variant="pill-danger"
        size="pill-xs"
        disabled={removal.isPending}
        onClick={() => void askToDelete()}
      >
        {t("dictionary.deleteEntry")}
      </Button>
    </>
  );
}
