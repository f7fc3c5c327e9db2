import type { DictionaryCard } from "#api";
import { displayTitle } from "#records";
import type {
  DictionaryEntry,
  ReviewOccurrence,
  SourceReviewStatus,
  SqliteStoreImpl,
} from "#store";
import { termKey } from "./term-groups.ts";

export type ReviewQuery = {
  /** Only what this record proposed. */
  sourceId?: string | undefined;
  /** "pending" when absent. */
  state?: SourceReviewStatus | "all" | undefined;
  limit?: number | undefined;
};

export type DictionaryReview = {
  /** The latest word first. */
  items: DictionaryCard[];
  total: number;
  /** A word may wait in one record and be skipped in another: it counts in both. */
  pendingTotal: number;
  skippedTotal: number;
};

/**
 * The questions about words, one card for each word. `cardFor` builds the card of a word's entries. Who
 * asks for many records reads the occurrences once and hands each record its own.
 */
export function dictionaryReview(
  store: SqliteStoreImpl,
  { sourceId, state = "pending", limit = 30 }: ReviewQuery,
  cardFor: (entries: DictionaryEntry[]) => DictionaryCard,
  occurrences: readonly ReviewOccurrence[] = store.dictionary.reviewOccurrences(
    sourceId === undefined ? undefined : [sourceId],
  ),
): DictionaryReview {
  const words = byWord(occurrences.filter(({ status }) => state === "all" || status === state));
  const countOf = (wanted: SourceReviewStatus) =>
    byWord(occurrences.filter(({ status }) => status === wanted)).length;
  return {
    items: words
      .toReversed()
      .slice(0, limit)
      .map((word) => reviewCard(store, word, cardFor, sourceId)),
    total: words.length,
    pendingTotal: countOf("pending"),
    skippedTotal: countOf("skipped"),
  };
}

function byWord(occurrences: readonly ReviewOccurrence[]): ReviewOccurrence[][] {
  const words = Map.groupBy(occurrences, ({ entry }) => termKey(entry.term, entry.entryType));
  return [...words.values()];
}

function reviewCard(
  store: SqliteStoreImpl,
  word: readonly ReviewOccurrence[],
  cardFor: (entries: DictionaryEntry[]) => DictionaryCard,
  askedFor: string | undefined,
): DictionaryCard {
  const records = store.sources.getMany(word.flatMap(({ sourceId }) => sourceId ?? []));
  const sources = new Map<string, DictionaryCard["sources"][number]>();
  for (const { sourceId, status } of word) {
    const record = records.get(sourceId ?? "");
    if (record)
      sources.set(record.sourceId, {
        sourceId: record.sourceId,
        title: displayTitle(record),
        status,
      });
  }
  const listed = [...sources.values()];
  const waiting = listed.find(({ status }) => status === "pending") ?? listed[0];
  const card = cardFor(word.map(({ entry }) => entry));
  return {
    ...card,
    status: word.some(({ status }) => status === "pending") ? "pending" : "skipped",
    sources: listed,
    sourceId: askedFor ?? waiting?.sourceId ?? card.sourceId,
    // What was found in the library belongs to no record and stays.
    candidates: card.candidates.flatMap((candidate) => {
      const own = candidate.sources.filter(({ sourceId }) => sources.has(sourceId));
      return own.length > 0 || candidate.sources.length === 0 ? { ...candidate, sources: own } : [];
    }),
  };
}
