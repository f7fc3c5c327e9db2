import { createContext, useContext } from "react";
import type { CitationSources } from "./citation-sources.ts";

/** What the marks and the list of sources of one turn share. */
export interface EvidenceLookup {
  sources: CitationSources;
  /** By citation id, from 1 in the order of first appearance. */
  numbers: ReadonlyMap<string, number>;
}

export const EvidenceContext = createContext<EvidenceLookup | null>(null);
export const useEvidenceLookup = () => useContext(EvidenceContext);
