import { candidateKey } from "#publishing";
import type { DictionaryCandidate, DictionaryEntry } from "#store";
import { normalizeName } from "#text";
import type { DictionaryEntryType } from "#vocabulary";

/** All entries for one word: it may have been proposed in several records and domains. */
export type TermGroup = {
  key: string;
  /** As the first entry writes it. */
  term: string;
  entryType: DictionaryEntryType;
  rows: DictionaryEntry[];
};

/** A meaning with the records in which it was proposed. */
export type MergedCandidate = DictionaryCandidate & { sourceIds: string[] };

/** The same for every way of writing a word; a term and an abbreviation are two words. */
export function termKey(term: string, entryType: DictionaryEntryType): string {
  return `${normalizeName(term)}|${entryType}`;
}

/** In the order in which the words first appear. */
export function groupByTerm(entries: readonly DictionaryEntry[]): TermGroup[] {
  const groups = Map.groupBy(entries, ({ term, entryType }) => termKey(term, entryType));
  return [...groups].map(([key, rows]) => {
    const { term, entryType } = rows[0]!;
    return { key, term, entryType, rows };
  });
}

/** What all entries offer, each meaning once; an entry's own target counts as one. */
export function mergeCandidates(rows: readonly DictionaryEntry[]): MergedCandidate[] {
  const merged = new Map<string, MergedCandidate>();
  for (const { targetNodeId, candidates, confirmedFrom } of rows) {
    const target = candidates.find(({ nodeId }) => nodeId !== null && nodeId === targetNodeId);
    const offered = targetNodeId
      ? [{ reason: "", ...target, label: targetNodeId, nodeId: targetNodeId }, ...candidates]
      : candidates;
    for (const candidate of offered) {
      if (!candidate.label.trim()) continue;
      const own = candidate.sourceIds ?? (confirmedFrom ? [confirmedFrom] : []);
      const key = candidateKey(candidate);
      const known = merged.get(key);
      const sourceIds = [...new Set([...(known?.sourceIds ?? []), ...own])];
      merged.set(key, { ...(known ?? candidate), sourceIds });
    }
  }
  return [...merged.values()];
}
