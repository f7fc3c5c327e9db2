import { Lightbulb } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, keepFocus } from "#window/ui";
import { DISPENSABLE_TEXT } from "./chip-menu.tsx";
import { nextThinking, thinkingOffId, thinkingOn, type resolveSelection } from "./selection.ts";

/** By agent, the level that was chosen before thinking was switched off. */
const rememberedThinking = new Map<string, string>();

interface ThinkingChipProps {
  provider: string;
  /** Null until the catalogue has arrived. */
  selection: ReturnType<typeof resolveSelection> | null;
  /** The chosen level; null for the default one. */
  value: string | null;
  onChange: (level: string | null) => void;
}

export function ThinkingChip({ provider, selection, value, onChange }: ThinkingChipProps) {
  const { t } = useTranslation("agent");
  const {
    thinkingOptions: levels = [],
    fallbackThinking: fallback = null,
    modelDefaultThinking: modelDefault = null,
    thinkingLabel: level,
  } = selection ?? {};
  const isOn = thinkingOn(levels, value ?? fallback);

  function title(): string {
    if (!selection) return t("chips.thinking");
    if (!levels.length) return t("chips.thinkingUnsupported");
    if (!isOn) return t("chips.thinkingOff");
    return value && level ? t("chips.thinkingOn", { level }) : t("chips.thinkingDefault");
  }
  function toggle() {
    const remembered = rememberedThinking.get(provider) ?? null;
    const next = nextThinking(levels, { current: value, fallback, modelDefault, remembered });
    if (value && value !== next && next === thinkingOffId(levels))
      rememberedThinking.set(provider, value);
    onChange(next);
  }
  return (
    <Button
      variant="composer-chip"
      size="composer-chip"
      className="font-sans text-[11px] tracking-normal"
      title={title()}
      aria-pressed={isOn}
      data-active={isOn}
      disabled={!levels.length}
      onMouseDown={keepFocus}
      onClick={toggle}
    >
      <Lightbulb size={12} aria-hidden />
      <span className={DISPENSABLE_TEXT}>{t("chips.thinking")}</span>
    </Button>
  );
}
