import { useTranslation } from "react-i18next";
import { citationSourceCanSelect, type CitationSource } from "./citation-sources.ts";
import { useCardOpener, useEvidenceLookup } from "./evidence-lookup.ts";
import { CHECK_TEXTS, type CitationCheck } from "./load-citation.ts";

/** The key of the text that tells why a citation can't be shown; null for a sound one. */
function flawOf(source: CitationSource | undefined, status: CitationCheck | undefined) {
  if (!source) return "evidence.noEvidence";
  if (source.kind === "memory" && source.ref.sourceDeleted) return CHECK_TEXTS.deleted;
  if (status && status !== "ready") return CHECK_TEXTS[status];
  return citationSourceCanSelect(source) ? null : CHECK_TEXTS.mismatch;
}

/** The number of a citation in the middle of a text; it opens the citation's card. */
export function EvidenceMark({ id }: { id: string }) {
  const { t } = useTranslation("agent");
  const { sources, numbers, statuses } = useEvidenceLookup();
  const source = sources.get(id);
  const number = numbers.get(id) ?? "?";
  const flaw = flawOf(source, statuses.get(id));
  const label = flaw ? t(flaw) : t("evidence.previewLabel", { number });
  return (
    <button
      {...useCardOpener(id)}
      title={label}
      aria-label={label}
      disabled={!source || !citationSourceCanSelect(source)}
      // Raised without making its line taller, as a superscript would.
      className={`focus-ring relative -top-1.5 mx-px rounded-[3px] font-mono text-[10px] leading-none enabled:cursor-pointer enabled:hover:bg-accent/15 aria-expanded:bg-accent/22 ${flaw ? "text-hint" : "text-accent"}`}
    >
      [{number}]
    </button>
  );
}
