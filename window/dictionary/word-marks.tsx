import { CircleUserRound, Play } from "lucide-react";
import { useTranslation } from "react-i18next";
import { classes } from "#window/ui";
import type { TargetKind } from "./cards.ts";

const KIND_COLOR: Record<TargetKind, string> = {
  entity: "border-dim-0/35 bg-dim-0/8 text-dim-0",
  voice: "border-dim-1/35 bg-dim-1/8 text-dim-1",
  term: "border-dim-2/35 bg-dim-2/8 text-dim-2",
  person: "border-dim-3/35 bg-dim-3/8 text-dim-3",
};

/** The heights of a voice's bars, in pixels. */
const WAVE = [5, 9, 14, 7, 16, 11, 6, 13, 8, 4];

const pill = "inline-flex h-6.5 max-w-full items-center gap-1.5 rounded-full border px-2.5";

function Glyph({ kind }: { kind: TargetKind }) {
  const { t } = useTranslation("dictionary");
  if (kind === "person") return <CircleUserRound size={12} aria-hidden className="shrink-0" />;
  if (kind === "voice")
    return (
      <span title={t("dictionary.playVoice")} className="flex shrink-0 items-center gap-px">
        <Play size={9} aria-hidden className="mr-1 fill-current" />
        {WAVE.map((height) => (
          <span
            key={height}
            className="w-0.5 bg-current"
            style={{ height, opacity: 0.35 + (0.6 * height) / 18 }}
          />
        ))}
      </span>
    );
  const fill = kind === "term" ? "border border-current" : "bg-current";
  return <span aria-hidden className={`size-1.5 shrink-0 rounded-full ${fill}`} />;
}

export function TermPill({ term }: { term: string }) {
  return (
    <span title={term} className={`${pill} border-ink/25 font-medium`}>
      <span className="max-w-50 truncate">{term}</span>
    </span>
  );
}

/** What a word is taken to mean; without a meaning it asks for one. */
export function TargetChip({ kind, meaning }: { kind: TargetKind; meaning: string | undefined }) {
  const { t } = useTranslation("dictionary");
  const text = meaning ?? t("dictionary.noTarget");
  return (
    <span title={text} className={classes(pill, KIND_COLOR[kind])}>
      <Glyph kind={kind} />
      <span className={classes("max-w-65 truncate", meaning ? "text-ink" : "text-hint")}>
        {text}
      </span>
    </span>
  );
}

export function Aliases({ aliases }: { aliases: readonly string[] }) {
  const { t } = useTranslation("dictionary");
  if (aliases.length === 0) return null;
  const list = aliases.join(t("dictionary.aliasSep"));
  return (
    <span
      title={t("dictionary.aliasesTitle", { list })}
      className="block max-w-60 truncate text-[11px] text-hint"
    >
      {t("dictionary.aliases", { list })}
    </span>
  );
}
