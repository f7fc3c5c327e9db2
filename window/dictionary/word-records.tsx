import { useTranslation } from "react-i18next";
import type { DictionaryCard, DictionarySource } from "#api";
import { Button, LabelChip } from "#window/ui";
import { DictionaryActionButton } from "./action-button.tsx";
import { distinctRecords, proposingRecords } from "./cards.ts";
import { useDictionarySourceDecision } from "./changes.ts";

const line = "flex flex-wrap items-center gap-1.5 text-[11px] text-hint";

interface RecordLinkProps {
  record: DictionarySource;
  onOpenSource: ((sourceId: string) => void) | undefined;
}

export function RecordLink({ record: { sourceId, title }, onOpenSource }: RecordLinkProps) {
  const name = <span className="max-w-60 truncate">{title}</span>;
  if (!onOpenSource) return name;
  return (
    <Button
      variant="text-accent"
      size="inline"
      className="gap-1 text-[11px]"
      title={title}
      onClick={() => onOpenSource(sourceId)}
    >
      {name} ↗
    </Button>
  );
}

interface SourceActionsProps extends Pick<RecordLinkProps, "onOpenSource"> {
  card: DictionaryCard;
  sources: readonly DictionarySource[];
  /** The word is being answered. */
  busy: boolean;
  /** Only the buttons, to stand among others. */
  inline?: boolean;
}

/** Skips or restores a word, record by record. */
export function DictionarySourceActions(props: SourceActionsProps) {
  const { card, sources, onOpenSource, busy, inline = false } = props;
  const { t } = useTranslation("dictionary");
  const { mutate, isPending } = useDictionarySourceDecision();
  if (sources.length === 0) return <p className={line}>{t("dictionary.noLinkedRecord")}</p>;

  return sources.map((record) => {
    const operation = record.status === "skipped" ? "restore" : "skip";
    const label = t(`dictionary.${operation}Source`);
    const button = {
      "aria-label": `${label} · ${record.title}`,
      disabled: busy || isPending,
      onClick: () => mutate({ entryId: card.entryId, sourceId: record.sourceId, operation }),
    };
    return (
      <div key={record.sourceId} className={`${line} justify-between`}>
        {!inline && <RecordLink record={record} onOpenSource={onOpenSource} />}
        {operation === "skip" ? (
          <DictionaryActionButton action="skip" title={label} {...button} />
        ) : (
          <Button variant="pill" size="pill-xs" className="text-ink" {...button}>
            {label}
          </Button>
        )}
      </div>
    );
  });
}

interface CandidateSourcesProps {
  card: DictionaryCard;
  /** The record that the page or group is about: it needs no naming. */
  context: string | undefined;
}

/** Which record proposed which meaning. */
export function CandidateSources({ card, context }: CandidateSourcesProps) {
  const { t } = useTranslation("dictionary");
  const [only, ...others] = distinctRecords(proposingRecords(card));
  if (!only || (others.length === 0 && only.sourceId === context)) return null;
  if (others.length === 0)
    return (
      <div className={line}>
        {t("dictionary.from")}
        <LabelChip label={only.title} maxWidth={200} />
      </div>
    );
  return card.candidates
    .filter(({ sources }) => sources.length > 0)
    .map(({ name, sources }) => (
      <div key={name} className={line}>
        <span className="max-w-50 truncate text-paper">{name}</span>←
        {sources.map(({ sourceId, title }) => (
          <LabelChip key={sourceId} label={title} maxWidth={160} />
        ))}
      </div>
    ));
}
