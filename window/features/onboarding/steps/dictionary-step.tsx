import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { Texts } from "#catalogue";
import {
  DictionaryActionButton,
  DictionaryEditForm,
  TargetChip,
  TermPill,
} from "#window/dictionary";
import { Rise, StepHead } from "../blocks.tsx";

type Example = Texts["onboarding"]["onboarding"]["dictExamples"][number];

const OUTCOMES = { confirmed: "text-success", edited: "text-warning", skipped: "text-hint" };

/** Two questions about words to try out; nothing is sent or kept. */
export function DictionaryStep() {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding" });
  const examples: readonly Example[] = t("dictExamples", { returnObjects: true });
  const [editing, setEditing] = useState<string | null>(null);
  return (
    <>
      <StepHead step="dictionary" title={t("dictTitle")}>
        {t("dictLead")}
      </StepHead>
      <Rise order={3} className="min-h-56">
        <ul className="divide-y divide-stone rounded-card border border-stone-strong bg-surface/60 px-4">
          {examples.map((example, place) => (
            <ExampleRow
              key={example.term}
              example={example}
              isPerson={place === 0}
              isEditing={example.term === editing}
              onEdit={(isOpen) => setEditing(isOpen ? example.term : null)}
            />
          ))}
        </ul>
      </Rise>
    </>
  );
}

interface ExampleRowProps {
  example: Example;
  isPerson: boolean;
  isEditing: boolean;
  /** Opens this row's editor, or closes whichever is open. */
  onEdit: (isOpen: boolean) => void;
}

function ExampleRow({ example, isPerson, isEditing, onEdit }: ExampleRowProps) {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding.dictDemo" });
  const { term, rel, target, from, alternatives } = example;
  const [answer, setAnswer] = useState<{ outcome: keyof typeof OUTCOMES; value: string }>();

  function settle(outcome: keyof typeof OUTCOMES, value = target): void {
    setAnswer({ outcome, value });
    onEdit(false);
  }
  const named = (key: "confirm" | "edit") => ({
    title: t(key, { term }),
    "aria-label": t(key, { term }),
  });

  return (
    <li className="space-y-2.5 py-3.5 text-[12px]">
      <div className="flex min-h-6.5 items-center gap-2">
        <TermPill term={term} />
        <span className="text-hint">{rel}</span>
        <TargetChip kind={isPerson ? "person" : "entity"} meaning={answer?.value ?? target} />
        <span className="min-w-0 flex-1 truncate text-[11px] text-hint">{from}</span>
        {answer ? (
          <span role="status" className={OUTCOMES[answer.outcome]}>
            {answer.outcome !== "skipped" && "✓ "}
            {t(answer.outcome)}
          </span>
        ) : (
          <>
            {!isPerson && <span className="text-[11px] text-error">{t("pending")}</span>}
            <DictionaryActionButton
              action="confirm"
              {...named("confirm")}
              onClick={() => settle("confirmed")}
            />
            <DictionaryActionButton
              action="edit"
              {...named("edit")}
              aria-expanded={isEditing}
              onClick={() => onEdit(!isEditing)}
            />
            <DictionaryActionButton
              action="skip"
              title={t("skipHint")}
              aria-label={t("skip", { term })}
              onClick={() => settle("skipped")}
            />
          </>
        )}
      </div>
      {isEditing && (
        <DictionaryEditForm
          label={t("value", { term })}
          initialValue={target}
          candidates={alternatives.map((name) => ({ name, hint: name }))}
          onSave={(text) => settle("edited", text)}
          onCancel={() => onEdit(false)}
        />
      )}
    </li>
  );
}
