import { useTranslation } from "react-i18next";
import { citationSourceCanSelect, type CitationSource } from "./citation-sources.ts";
import { useEvidenceLookup } from "./evidence-lookup.ts";
import { citationSourceTitle } from "./source-labels.ts";

/** The number of a citation, in the middle of a text. */
export function EvidenceMark({ id }: { id: string }) {
  const { t } = useTranslation("agent");
  const lookup = useEvidenceLookup();
  const source = lookup?.sources.get(id);
  const number = lookup?.numbers.get(id) ?? "?";
  const isSound = source !== undefined && citationSourceCanSelect(source);

  function explain(source: CitationSource | undefined): string {
    if (!source) return t("evidence.noEvidence");
    if (source.kind === "memory" && source.ref.sourceDeleted) return t("evidence.sourceDeleted");
    if (!isSound) return t("evidence.mismatchedEvidence");
    const title = citationSourceTitle(source) ?? t("evidence.source");
    return t("evidence.sourceLabel", { number, title });
  }
  return (
    <span
      title={explain(source)}
      // Raised without making its line taller, as a superscript would.
      className={`relative -top-1.5 mx-px cursor-default font-mono text-[10px] leading-none ${isSound ? "text-accent" : "text-hint"}`}
    >
      [{number}]
    </span>
  );
}
