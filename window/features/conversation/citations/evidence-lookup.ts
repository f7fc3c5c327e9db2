import { createContext, useContext } from "react";
import type { CitationSources } from "./citation-sources.ts";
import type { CitationCheck } from "./load-citation.ts";

/** What the marks, the list of sources and the open card of one turn share. */
export interface EvidenceLookup {
  sources: CitationSources;
  /** By citation id, from 1 in the order of first appearance in the run. */
  numbers: ReadonlyMap<string, number>;
  /** The citations that stand in this turn's own texts. */
  cited: readonly string[];
  /** The element id of the open card. */
  previewId: string;
  activeId: string | null;
  /** Opens a citation's card, or closes it when it is open. */
  onSelect: (id: string) => void;
  statuses: ReadonlyMap<string, CitationCheck>;
  onStatus: (id: string, status: CitationCheck) => void;
}

export const EvidenceContext = createContext<EvidenceLookup | null>(null);
export const useEvidenceLookup = () => useContext(EvidenceContext)!;

/** The attributes of a button that opens and closes a citation's card. */
export function useCardOpener(id: string) {
  const { activeId, previewId, onSelect } = useEvidenceLookup();
  const isOpen = activeId === id;
  return {
    type: "button",
    "aria-expanded": isOpen,
    "aria-controls": isOpen ? previewId : undefined,
    onClick: () => onSelect(id),
  } as const;
}
