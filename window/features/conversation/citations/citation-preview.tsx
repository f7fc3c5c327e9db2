/*
 * Picks the card for the citation that is open in the turn, if there is one. The lookup's active
 * id leads to a source, and the source's kind decides between the web card built here and the
 * memory card.
 */
import { memo } from "react";
import { useTranslation } from "react-i18next";
import { Button, toastError } from "#window/ui";
import { CardShell, Excerpt } from "./card-shell.tsx";
import { domainOf, type WebSource } from "./citation-sources.ts";
import { useEvidenceLookup } from "./evidence-lookup.ts";
import { MemoryCitation } from "./memory-citation.tsx";

function WebCitation({ source: { id, url, title, excerpt } }: { source: WebSource }) {
  const { t } = useTranslation("agent");
  const open = (
    <Button
      variant="text-accent"
      size="inline"
      className="block max-w-55 truncate text-[11.5px]"
      title={url}
      onClick={() => void window.kestrilon.openExternal(url).catch(toastError)}
    >
      {t("evidence.openWeb", { domain: domainOf(url) })}
    </Button>
  );
  return (
    <CardShell id={id} title={title} aside={open}>
      {excerpt && <Excerpt text={excerpt} />}
    </CardShell>
  );
}

/** The card of the turn's open citation. */
export const CitationPreview = memo(function CitationPreview() {
  const { sources, activeId } = useEvidenceLookup();
  // Null covers both no open citation and an id that has no source.
  const source = activeId && sources.get(activeId);
  if (!source) return null;
  // The key remounts the card when the source changes, which makes CardShell scroll again.
  return source.kind === "web" ? (
    <WebCitation key={source.id} source={source} />
  ) : (
    <MemoryCitation key={source.id} evidence={source.ref} />
  );
});
