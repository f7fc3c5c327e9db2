/*
 * Draws the frame that citation cards share, along with the quoted passage inside them. The frame
 * takes its number, element id and select handler from the turn's evidence lookup, so it has to
 * render under that context, while the passage needs nothing but its text.
 */
import { useEffect, useRef, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { DismissIconButton } from "#window/ui";
import { useEvidenceLookup } from "./evidence-lookup.ts";

interface CardShellProps {
  id: string;
  title: string;
  /** Between the title and the close button. */
  aside?: ReactNode;
  children?: ReactNode;
}

/** The frame of a citation's card. It scrolls into sight above the composer, with room for its second line. */
export function CardShell({ id, title, aside, children }: CardShellProps) {
  const { t } = useTranslation("agent");
  // The close button passes this card's own id to onSelect, which closes the card because it is
  // the open one.
  const { numbers, previewId, onSelect } = useEvidenceLookup();
  const number = numbers.get(id) ?? "?";
  const card = useRef<HTMLDivElement>(null);
  // Runs once per mount, so another citation scrolls into sight only if its card is mounted anew,
  // under a key of its own.
  useEffect(() => {
    card.current!.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div
      ref={card}
      id={previewId}
      role="region"
      tabIndex={-1}
      aria-label={t("evidence.previewLabel", { number })}
      className="space-y-1 rounded-card border border-stone bg-surface py-2 pr-2 pl-3.5 text-[12.5px] outline-none"
    >
      <div className="flex items-center gap-2">
        <span className="font-mono text-[10.5px] text-accent">[{number}]</span>
        <span className="min-w-0 flex-1 truncate font-medium" title={title}>
          {title}
        </span>
        {aside}
        <DismissIconButton
          size="icon-xs"
          label={t("evidence.closePreview")}
          onClick={() => onSelect(id)}
        />
      </div>
      {children}
    </div>
  );
}

/**
 * Shows at most two lines; the full text stays in the tooltip.
 */
export function Excerpt({ text }: { text: string }) {
  const { t } = useTranslation("agent");
  return (
    <p className="flex items-baseline gap-3 pr-1.5 leading-5">
      <span className="shrink-0 text-[11px] text-hint">{t("evidence.excerpt")}</span>
      <span className="line-clamp-2 wrap-anywhere whitespace-pre-wrap text-paper" title={text}>
        {text}
      </span>
    </p>
  );
}
