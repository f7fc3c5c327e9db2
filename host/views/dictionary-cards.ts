import type { DictionaryCandidate, DictionaryCard } from "#api";
import {
  dictionaryReview,
  groupByTerm,
  mergeCandidates,
  type DictionaryReview,
  type ReviewQuery,
} from "#dictionary";
import { messages } from "#language";
import { displayTitle } from "#records";
import type { DictionaryEntry, NodeRecord, ReviewOccurrence, SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import type { EntityKind } from "#vocabulary";
import { viewMessages } from "./messages.ts";

const MOST_CANDIDATES = 4;

/** The questions about words with their cards. */
export function dictionaryQuestions(
  store: SqliteStoreImpl,
  query: ReviewQuery,
  occurrences?: readonly ReviewOccurrence[],
): DictionaryReview {
  const cardOf = (rows: DictionaryEntry[]) => dictionaryCardFor(store, joined(rows));
  return dictionaryReview(store, query, cardOf, occurrences);
}

/** All that a record asks about, also what was skipped there. */
export function recordQuestions(
  store: SqliteStoreImpl,
  sourceId: string,
  occurrences?: readonly ReviewOccurrence[],
): DictionaryReview {
  return dictionaryQuestions(store, { sourceId, state: "all", limit: 100 }, occurrences);
}

/** One card for each word among the entries, in the order in which the words first appear. */
export function dictionaryCardsFor(
  store: SqliteStoreImpl,
  entries: readonly DictionaryEntry[],
): DictionaryCard[] {
  return groupByTerm(entries).map(({ rows }) => dictionaryCardFor(store, joined(rows)));
}

/** All entries of a word as one, which keeps the id of the first. */
function joined(rows: readonly DictionaryEntry[]): DictionaryEntry {
  const first = rows[0]!;
  const firstFilled = (field: "scopeDomain" | "exampleSpan") =>
    rows.map((row) => row[field].trim()).find(Boolean) ?? "";
  const agree = rows.every(({ referentKind }) => referentKind === first.referentKind);
  return {
    ...first,
    referentKind: agree ? first.referentKind : "unknown",
    targetNodeId: rows.find(({ targetNodeId }) => targetNodeId)?.targetNodeId ?? null,
    scopeDomain: firstFilled("scopeDomain"),
    exampleSpan: firstFilled("exampleSpan"),
    aliases: [...new Set(rows.flatMap(({ aliases }) => aliases))],
    candidates: mergeCandidates(rows),
  };
}

/** A word with what it may mean: what models proposed, then what the library knows by this name. */
function dictionaryCardFor(store: SqliteStoreImpl, entry: DictionaryEntry): DictionaryCard {
  return cardWith(entry, candidatesOf(store, entry));
}

function cardWith(entry: DictionaryEntry, candidates: DictionaryCandidate[]): DictionaryCard {
  const { entryId, term, entryType, scopeDomain, exampleSpan, aliases, status } = entry;
  return {
    cardKind: "dictionary",
    entryId,
    term,
    entryType,
    scopeDomain,
    exampleSpan,
    aliases,
    candidates,
    status,
    sources: [],
    sourceId: entry.confirmedFrom,
    createdAt: entry.createdAt,
  };
}

/** The nodes and records that some entries name, read in one go. */
function namedBy(store: SqliteStoreImpl, entries: readonly DictionaryEntry[]) {
  const candidates = entries.flatMap((entry) => mergeCandidates([entry]));
  return {
    nodes: store.graph.getNodes(candidates.flatMap(({ nodeId }) => nodeId ?? [])),
    records: store.sources.getMany(candidates.flatMap(({ sourceIds }) => sourceIds)),
  };
}
type Named = ReturnType<typeof namedBy>;

const personMark = (node: Pick<NodeRecord, "kind"> | undefined) =>
  node?.kind === "person" && { isPerson: true as const };

/** The first of the words that the user has confirmed, the latest first, and how many there are. */
export function confirmedWords(
  store: SqliteStoreImpl,
  { limit, q = "" }: { limit: number; q?: string | undefined },
): { items: DictionaryCard[]; total: number } {
  const text = q.trim().toLowerCase();
  const all = store.dictionary.listConfirmed(Number.MAX_SAFE_INTEGER);
  const targets = store.graph.getNodes(all.flatMap(({ targetNodeId }) => targetNodeId ?? []));
  const found = all.filter(({ term, aliases, targetNodeId }) => {
    const meaning = targets.get(targetNodeId ?? "")?.name ?? targetNodeId ?? "";
    // "Ravi" that means Ravi explains nothing: he had another name until two entities were joined.
    const isExplained = normalizeName(meaning) !== normalizeName(term);
    return (
      isExplained && [term, ...aliases, meaning].some((word) => word.toLowerCase().includes(text))
    );
  });
  const entries = found.slice(0, limit);
  const named = namedBy(store, entries);
  return { items: entries.map((entry) => confirmedWord(named, entry)), total: found.length };
}

/** A confirmed word: what it means now, then what models proposed besides. */
function confirmedWord(named: Named, entry: DictionaryEntry): DictionaryCard {
  const proposed = distinctMeanings(proposedByModels(named, entry, null));
  const target = entry.targetNodeId ?? "";
  const node = named.nodes.get(target);
  const isTarget = (text: string) => normalizeName(text) === normalizeName(target);
  const isMeant = ({ nodeId, name }: DictionaryCandidate) =>
    node ? nodeId === target : isTarget(name);
  const isKnown = node || entry.candidates.some(({ nodeId, label }) => !nodeId && isTarget(label));
  const meaning: DictionaryCandidate = {
    nodeId: target,
    name: node?.name ?? target,
    hint: isKnown ? "" : messages(viewMessages).hints.manual,
    ...personMark(node),
    sources: proposed.find(isMeant)?.sources ?? [],
  };
  return cardWith(entry, [meaning, ...proposed.filter((candidate) => !isMeant(candidate))]);
}

function candidatesOf(store: SqliteStoreImpl, entry: DictionaryEntry): DictionaryCandidate[] {
  const kind = wantedKind(entry);
  return distinctMeanings([
    ...proposedByModels(namedBy(store, [entry]), entry, kind),
    ...entitiesCalled(store, entry.term, kind),
    ...confirmedElsewhere(store, entry),
  ]);
}

/** The first few, each once, whether it is known by its node or only by its name. */
function distinctMeanings(offered: readonly DictionaryCandidate[]): DictionaryCandidate[] {
  const nodeIds = new Set<string>();
  const names = new Set<string>();
  const distinct = offered.filter(({ nodeId, name }) => {
    const key = normalizeName(name);
    if (!name.trim() || (nodeId && nodeIds.has(nodeId)) || names.has(key)) return false;
    if (nodeId) nodeIds.add(nodeId);
    names.add(key);
    return true;
  });
  return distinct.slice(0, MOST_CANDIDATES);
}

/** The only kind of entity that the word can mean; null when it may be any. */
function wantedKind({ status, referentKind }: DictionaryEntry): EntityKind | null {
  if (status === "confirmed" || !referentKind || referentKind === "unknown") return null;
  return referentKind;
}

function proposedByModels(
  { nodes, records }: Named,
  entry: DictionaryEntry,
  kind: EntityKind | null,
): DictionaryCandidate[] {
  return mergeCandidates([entry]).flatMap((candidate): DictionaryCandidate[] => {
    const meaning = meaningOf(candidate, nodes.get(candidate.nodeId ?? ""), kind);
    if (!meaning) return [];
    const sources = candidate.sourceIds.flatMap((sourceId) => {
      const record = records.get(sourceId);
      return record ? [{ sourceId, title: displayTitle(record) }] : [];
    });
    return [{ ...meaning, hint: hintOf("model", candidate.reason), kind: "model", sources }];
  });
}

/**
 * The meaning that a model proposed, as it is offered. Only entities are offered as nodes: for any other
 * node, the model's own label stands alone.
 */
function meaningOf(
  { nodeId, label }: { nodeId: string | null; label: string },
  node: NodeRecord | undefined,
  kind: EntityKind | null,
): Pick<DictionaryCandidate, "nodeId" | "name" | "isPerson"> | null {
  if (!nodeId) return { nodeId: null, name: label };
  if (!node) return { nodeId, name: nodeId };
  if (node.assetClass === "entity") {
    return kind && node.kind !== kind ? null : { nodeId, name: node.name, ...personMark(node) };
  }
  const isOwnName = label === nodeId || normalizeName(label) === normalizeName(node.name);
  return isOwnName ? null : { nodeId: null, name: label };
}

function entitiesCalled(
  store: SqliteStoreImpl,
  term: string,
  kind: EntityKind | null,
): DictionaryCandidate[] {
  return store.graph.names
    .called([normalizeName(term)], kind)
    .map((known) => ({ ...inLibrary(known.nodeId, known.name), ...personMark(known) }));
}

/** What the user has said that the same word means in other places. */
function confirmedElsewhere(store: SqliteStoreImpl, entry: DictionaryEntry): DictionaryCandidate[] {
  return store.dictionary
    .lookup(entry.term)
    .flatMap(({ entryId, targetNodeId, scopeDomain }): DictionaryCandidate[] => {
      if (entryId === entry.entryId || !targetNodeId) return [];
      const node = store.graph.getNode(targetNodeId);
      if (!node) return [inLibrary(null, targetNodeId, scopeDomain)];
      if (node.assetClass !== "entity") return [];
      return [{ ...inLibrary(targetNodeId, node.name, scopeDomain), ...personMark(node) }];
    });
}

function inLibrary(nodeId: string | null, name: string, reason = ""): DictionaryCandidate {
  return { nodeId, name, hint: hintOf("library", reason), kind: "library", sources: [] };
}

function hintOf(key: "model" | "library", reason: string): string {
  return [messages(viewMessages).hints[key], reason.trim()].filter(Boolean).join(" · ");
}
