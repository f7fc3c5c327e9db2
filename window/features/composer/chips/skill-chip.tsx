import { Zap } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { SkillSummary } from "#harness";
import { ChipMenu, MenuHeader, MenuRow } from "./chip-menu.tsx";

interface SkillChipProps {
  skills: readonly SkillSummary[] | undefined;
  value: string | null;
  disabled: boolean;
  onChange: (skill: string | null) => void;
}

/** A skill for the next run alone. */
export function SkillChip({ skills, value, disabled, onChange }: SkillChipProps) {
  const { t } = useTranslation("model");
  if (!skills?.length) return null;
  // A skill's own description is written for the model.
  const blurbs: Partial<Record<string, string>> = t("skillChip.blurb", { returnObjects: true });
  return (
    <ChipMenu
      icon={<Zap size={12} aria-hidden />}
      text={value ?? t("skillChip.skill")}
      isUnset={value === null}
      title={t(disabled ? "skillChip.disabledTitle" : "skillChip.title")}
      data-active={value !== null}
      disabled={disabled}
    >
      {(close) => (
        <>
          <MenuHeader>{t("skillChip.header")}</MenuHeader>
          {skills.map(({ name, description }) => (
            <MenuRow
              key={name}
              label={name}
              description={blurbs[name] ?? description}
              isCurrent={name === value}
              onClick={() => {
                close();
                onChange(name === value ? null : name);
              }}
            />
          ))}
        </>
      )}
    </ChipMenu>
  );
}
