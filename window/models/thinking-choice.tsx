import { useTranslation } from "react-i18next";
import type { ModelEntry } from "#harness";
import { ChoiceToggle } from "#window/ui";

interface ThinkingChoiceProps {
  label: string;
  model: ModelEntry;
  /** Null: the model's own level. */
  value: string | null;
  onChange: (thinkingOptionId: string | null) => void;
}

/** How much the default model thinks. */
export function ThinkingChoice({ label, model, value, onChange }: ThinkingChoiceProps) {
  const { t } = useTranslation("model");
  const { thinkingOptions, defaultThinkingOptionId: own } = model;
  const ownLabel = thinkingOptions.find(({ id }) => id === own)?.label ?? own;
  const standard = {
    value: "",
    label: ownLabel
      ? t("modelAccess.defaultPillWith", { label: ownLabel })
      : t("modelAccess.defaultPill"),
  };
  const levels = thinkingOptions.map((option) => ({
    value: option.id,
    label: option.label,
    title: option.description,
  }));
  return (
    <div className="flex items-baseline gap-3">
      <span className="text-[12px] text-hint">{label}</span>
      <ChoiceToggle
        separate
        className="justify-start"
        label={label}
        options={[standard, ...levels]}
        value={value ?? ""}
        onChange={(id) => onChange(id || null)}
      />
    </div>
  );
}
