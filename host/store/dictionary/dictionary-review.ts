import type { DictionaryEntryType } from "#vocabulary";
import { belongsTo, type DictionaryEntry, namedSources, wordKeys } from "./dictionary-entries.ts";

export type SourceReviewStatus = "pending" | "skipped";

/** What one source remembers of a word that waits for the user, or that the user skipped there. */
export type DictionarySourceState = {
  sourceId: string;
  termKey: string;
  entryType: DictionaryEntryType;
  status: SourceReviewStatus;
  /** The entry as this source proposed it; null when it cannot be read any more. */
  snapshot: DictionaryEntry | null;
};

/** A pending entry as one source shows it: with that source's own example and candidates. */
export type ReviewOccurrence = {
  entry: DictionaryEntry;
  /** Null for an entry that names no source. */
  sourceId: string | null;
  status: SourceReviewStatus;
};

/** The entry as one source remembers it. */
export function snapshotFor(entry: DictionaryEntry, sourceId: string): DictionaryEntry {
  return {
    ...entry,
    confirmedFrom: sourceId,
    exampleSpan: entry.confirmedFrom === sourceId ? entry.exampleSpan : "",
    candidates: entry.candidates
      .filter((candidate) => candidate.sourceIds?.includes(sourceId) ?? true)
      .map((candidate) => ({ ...candidate, sourceIds: [sourceId] })),
  };
}

/**
 * What waits for the user, source by source, in the order of the entries; then what the user skipped
 * and no entry stands for any more. `isSettled` tells whether such a word has been answered meanwhile.
 */
export function reviewDictionary(
  pendingEntries: DictionaryEntry[],
  states: DictionarySourceState[],
  isSettled: (snapshot: DictionaryEntry) => boolean,
  onlySourceIds?: readonly string[],
): ReviewOccurrence[] {
  const only = onlySourceIds && new Set(onlySourceIds);
  const statesByWord = Map.groupBy(states, (state) => wordOf(state.entryType, state.termKey));
  const shown = new Set<string>();
  const occurrences = pendingEntries.flatMap((entry): ReviewOccurrence[] => {
    const words = wordKeys(entry).map((key) => wordOf(entry.entryType, key));
    const own = statePerSource(words.flatMap((word) => statesByWord.get(word) ?? []));
    const sourceIds = sourcesOf(entry, own);
    if (sourceIds.length === 0 && !only) {
      return [{ entry, sourceId: null, status: "pending" }];
    }
    return sourceIds
      .filter((sourceId) => !only || only.has(sourceId))
      .map((sourceId) => {
        const state = own.get(sourceId);
        if (state?.status === "skipped") {
          for (const word of words) shown.add(`${sourceId} ${word}`);
        }
        return {
          entry: localise(entry, sourceId, state),
          sourceId,
          status: state?.status ?? "pending",
        };
      });
  });
  for (const { sourceId, termKey, entryType, status, snapshot } of states) {
    if (status !== "skipped" || !snapshot) continue;
    if (shown.has(`${sourceId} ${wordOf(entryType, termKey)}`) || isSettled(snapshot)) continue;
    const entry: DictionaryEntry = { ...snapshot, status: "pending", confirmedFrom: sourceId };
    occurrences.push({ entry, sourceId, status });
  }
  return occurrences;
}

function wordOf(entryType: DictionaryEntryType, key: string): string {
  return `${entryType} ${key}`;
}

/** A word may be remembered under several keys: skipped under one of them is skipped. */
function statePerSource(states: DictionarySourceState[]): Map<string, DictionarySourceState> {
  const kept = new Map<string, DictionarySourceState>();
  for (const state of states) {
    const known = kept.get(state.sourceId);
    if (!known || (known.status !== "skipped" && state.status === "skipped")) {
      kept.set(state.sourceId, state);
    }
  }
  return kept;
}

function sourcesOf(entry: DictionaryEntry, own: Map<string, DictionarySourceState>): string[] {
  const remembering = [...own.values()]
    .filter((state) => state.snapshot?.entryId === entry.entryId)
    .map((state) => state.sourceId);
  return [...new Set([...namedSources(entry), ...remembering])];
}

function localise(
  entry: DictionaryEntry,
  sourceId: string,
  state: DictionarySourceState | undefined,
): DictionaryEntry {
  if (state?.snapshot && !namedSources(entry).includes(sourceId)) {
    const { entryId, term, aliases } = entry;
    return { ...state.snapshot, entryId, term, aliases, confirmedFrom: sourceId };
  }
  const isPrimary = sourceId === entry.confirmedFrom;
  const candidates = entry.candidates.filter((candidate) =>
    belongsTo(candidate, sourceId, entry.confirmedFrom),
  );
  const pointsToTarget = (candidate: { nodeId: string | null }) =>
    candidate.nodeId === entry.targetNodeId;
  const keepsTarget =
    candidates.some(pointsToTarget) || (isPrimary && !entry.candidates.some(pointsToTarget));
  return {
    ...entry,
    confirmedFrom: sourceId,
    candidates,
    targetNodeId: keepsTarget ? entry.targetNodeId : null,
    exampleSpan: isPrimary ? entry.exampleSpan : (state?.snapshot?.exampleSpan ?? ""),
  };
}
