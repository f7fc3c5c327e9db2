import { useTranslation } from "react-i18next";
import type { ModelEntry } from "#harness";
import { formatTokens } from "#window/lib";
import { classes } from "#window/ui";

interface ModelRowProps {
  model: ModelEntry;
  /** It is the default model. */
  on: boolean;
  onClick: () => void;
}

/** One model to choose from a list of them. */
export function ModelRow({ model, on, onClick }: ModelRowProps) {
  const { t } = useTranslation("model");
  const { label, contextWindow } = model;
  return (
    <button
      type="button"
      role="radio"
      aria-checked={on}
      onClick={onClick}
      className="focus-ring flex w-full cursor-pointer items-center gap-2.5 rounded-[6px] px-2.5 py-1.5 text-left text-[12.5px] text-paper transition-colors [--ring-offset:-2px] hover:bg-ink/5 aria-checked:text-ink"
    >
      <span
        aria-hidden
        className={classes(
          "size-3 shrink-0 rounded-full border",
          on ? "border-[3.5px] border-accent" : "border-stone-strong",
        )}
      />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="shrink-0 text-[11.5px] text-hint tabular-nums">
        {contextWindow && formatTokens(contextWindow)}
        {on && t("modelAccess.defaultTag")}
      </span>
    </button>
  );
}
