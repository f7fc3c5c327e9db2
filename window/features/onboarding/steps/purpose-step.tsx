import { useTranslation } from "react-i18next";
import type { Purpose } from "#api";
import { Rise, StepHead } from "../blocks.tsx";
import { ChoiceCard } from "./choice-card.tsx";

const PURPOSES: readonly Purpose[] = ["personal", "work", "team"];

interface PurposeStepProps {
  picked: Purpose | null;
  onPick: (purpose: Purpose) => void;
}

export function PurposeStep({ picked, onPick }: PurposeStepProps) {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding" });
  return (
    <>
      <StepHead step="purpose" title={t("purposeTitle")}>
        {t("purposeLead")}
      </StepHead>
      <Rise order={3}>
        <div role="radiogroup" aria-label={t("purposeTitle")} className="space-y-2.5">
          {PURPOSES.map((purpose) => (
            <ChoiceCard
              key={purpose}
              role="radio"
              aria-checked={purpose === picked}
              data-active={purpose === picked}
              heading={t(`purposes.${purpose}.title`)}
              detail={t(`purposes.${purpose}.desc`)}
              onClick={() => onPick(purpose)}
            />
          ))}
        </div>
      </Rise>
    </>
  );
}
