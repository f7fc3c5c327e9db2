import type { DictionaryEntryType, DictionaryReferentKind, DictionaryStatus } from "#vocabulary";

/** A possible meaning that the user is offered. Without `sourceIds` it belongs to the entry's primary source. */
export type DictionaryCandidate = {
  label: string;
  nodeId: string | null;
  reason: string;
  sourceIds?: string[];
};

/** A word from the user's records and what it refers to. */
export type DictionaryEntry = {
  entryId: string;
  term: string;
  /** Empty: the entry holds everywhere. */
  scopeDomain: string;
  /** A node, or the full name the user typed when no node is meant. */
  targetNodeId: string | null;
  entryType: DictionaryEntryType;
  referentKind?: DictionaryReferentKind;
  /** A sentence of the primary source with the word in it. */
  exampleSpan: string;
  candidates: DictionaryCandidate[];
  /** Other written forms of the same word. */
  aliases: string[];
  /** The primary source: where the word was met or answered. */
  confirmedFrom: string | null;
  voiceprintRef: string | null;
  version: number;
  status: DictionaryStatus;
  createdAt: string;
  updatedAt: string;
};

export type SourceReviewStatus = "pending" | "skipped";

/** A pending entry as one source shows it: with that source's own example and candidates. */
export type ReviewOccurrence = {
  entry: DictionaryEntry;
  /** Null for an entry that names no source. */
  sourceId: string | null;
  status: SourceReviewStatus;
};
