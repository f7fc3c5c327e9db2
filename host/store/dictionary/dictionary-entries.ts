import { isObject, normalizeForMatch } from "#text";
import type { DictionaryEntryType, DictionaryReferentKind, DictionaryStatus } from "#vocabulary";
import { parseList, toJson } from "../sql/columns.ts";
import type { SqlValue } from "../sql/driver.ts";
import { orElse, plain, recordTable } from "../sql/record-table.ts";

/** A possible meaning that the user is offered. Without `sourceIds` it belongs to the entry's primary source. */
export type DictionaryCandidate = {
  label: string;
  nodeId: string | null;
  reason: string;
  /** The sources in which it was proposed; never empty. */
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

type OptionalFields = "entryId" | "candidates" | "aliases" | "voiceprintRef" | "version";

/** An entry as it is written. Without aliases, those of an existing entry stay. */
export type DictionaryEntryInput = Omit<DictionaryEntry, OptionalFields> &
  Partial<Pick<DictionaryEntry, OptionalFields>>;

export const DICTIONARY = recordTable<DictionaryEntry, DictionaryEntryInput>(
  "user_dictionary",
  "entryId",
  {
    entryId: plain,
    term: plain,
    scopeDomain: plain,
    targetNodeId: plain,
    entryType: plain,
    referentKind: {
      read: (stored) => (stored ?? undefined) as DictionaryReferentKind | undefined,
      write: (kind) => kind,
    },
    exampleSpan: plain,
    candidates: { read: readCandidates, write: (candidates) => toJson(candidates ?? []) },
    aliases: { read: readAliases, write: (aliases) => toJson(aliases ?? []) },
    confirmedFrom: plain,
    voiceprintRef: plain,
    version: orElse(1),
    status: plain,
    createdAt: plain,
    updatedAt: plain,
  },
);

/** The keys under which the entry's word is found, whichever way it is written; the term's comes first. */
export function wordKeys(entry: Pick<DictionaryEntry, "term" | "aliases">): string[] {
  const keys = [entry.term, ...entry.aliases].map(normalizeForMatch);
  return [...new Set(keys)].filter(Boolean);
}

/** Whether the candidate was proposed in this source. */
export function belongsTo(
  candidate: DictionaryCandidate,
  sourceId: string,
  primarySourceId: string | null,
): boolean {
  return candidate.sourceIds
    ? candidate.sourceIds.includes(sourceId)
    : sourceId === primarySourceId;
}

/** The sources that an entry names itself: its primary source first, each once. */
export function namedSources(entry: DictionaryEntry): string[] {
  const named = entry.candidates.flatMap((candidate) => candidate.sourceIds ?? []);
  return [...new Set([entry.confirmedFrom ?? "", ...named])].filter(Boolean);
}

/**
 * Joins a new entry to an older one for the same word: the new one's answer wins, and candidates and
 * aliases that only the older one has are kept.
 */
export function joinEntries(
  old: DictionaryEntry,
  entry: DictionaryEntryInput,
): DictionaryEntryInput {
  const candidates = entry.candidates ?? [];
  const meanings = new Set(candidates.map(meaningOf));
  const kept = old.candidates
    .filter((candidate) => !meanings.has(meaningOf(candidate)))
    .map((candidate) => ({
      ...candidate,
      sourceIds: candidate.sourceIds ?? (old.confirmedFrom ? [old.confirmedFrom] : undefined),
    }));
  return {
    ...entry,
    entryId: old.entryId,
    targetNodeId: entry.targetNodeId ?? old.targetNodeId,
    candidates: [...candidates, ...kept],
    aliases: [...new Set([...old.aliases, ...(entry.aliases ?? [])])],
  };
}

function meaningOf({ nodeId, label }: DictionaryCandidate): string {
  return nodeId ?? normalizeForMatch(label);
}

// `candidates` and `aliases` are JSON that may hold anything: each item is checked, and invalid
// ones are left out.

function readCandidates(stored: SqlValue): DictionaryCandidate[] {
  return parseList(stored).flatMap((element) => {
    if (!isObject(element)) return [];
    const { label, nodeId, reason, sourceIds } = element;
    const name = text(label).trim();
    const sources = texts(sourceIds);
    if (name === "") return [];
    return {
      label: name,
      nodeId: text(nodeId) || null,
      reason: text(reason),
      ...(sources.length > 0 && { sourceIds: sources }),
    };
  });
}

function readAliases(stored: SqlValue): string[] {
  return texts(parseList(stored).map((alias) => text(alias).trim()));
}

function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The distinct texts among the values, without empty ones. */
function texts(values: unknown): string[] {
  return Array.isArray(values) ? [...new Set(values.map(text))].filter(Boolean) : [];
}
