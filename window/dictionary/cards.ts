import type { DictionaryCandidate, DictionaryCard, DictionarySource } from "#api";

type RecordName = DictionaryCandidate["sources"][number];

/** Each record once: its first mention gives its place, its last one the values. */
export function distinctRecords<Item extends RecordName>(records: readonly Item[]): Item[] {
  return [...new Map(records.map((record) => [record.sourceId, record])).values()];
}

export const proposingRecords = ({ candidates }: DictionaryCard): RecordName[] =>
  candidates.flatMap(({ sources }) => sources);

/** The records in which a word can be skipped or restored; with `sourceId`, only that one. */
export function dictionaryActionSources(card: DictionaryCard, sourceId?: string) {
  const status = card.status === "skipped" ? "skipped" : "pending";
  const known: DictionarySource[] = card.sources.length
    ? card.sources
    : proposingRecords(card).map((record) => ({ ...record, status }));
  return distinctRecords(known).filter((record) => !sourceId || record.sourceId === sourceId);
}

export const waitingRecords = (card: DictionaryCard): DictionarySource[] =>
  dictionaryActionSources(card).filter(({ status }) => status === "pending");

/** The record that a waiting word is filed under. */
function groupSourceOf(card: DictionaryCard): RecordName | null {
  const waiting = card.sources.find(({ status }) => status === "pending");
  return waiting ?? card.sources[0] ?? proposingRecords(card)[0] ?? null;
}

export interface PendingGroup {
  /** Null, like the title, for the words without a record. */
  sourceId: string | null;
  title: string | null;
  cards: DictionaryCard[];
}

/** The words by record, in the list's order; those without a record come last. */
export function pendingGroups(cards: readonly DictionaryCard[]): PendingGroup[] {
  const groups = Map.groupBy(cards, (card) => groupSourceOf(card)?.sourceId ?? null);
  return Array.from(groups, ([sourceId, members]) => ({
    sourceId,
    title: groupSourceOf(members[0]!)?.title ?? null,
    cards: members,
  })).toSorted((a, b) => Number(a.sourceId === null) - Number(b.sourceId === null));
}

const anyHas = (texts: string[], query: string) =>
  texts.some((text) => text.toLowerCase().includes(query));

/** `query` is trimmed and in lower case. */
export function pendingMatches(card: DictionaryCard, query: string): boolean {
  const meanings = card.candidates.map(({ name }) => name);
  const titles = card.sources.map(({ title }) => title);
  return anyHas([card.term, ...card.aliases, ...meanings, ...titles], query);
}

export type TargetKind = "entity" | "voice" | "term" | "person";

export function targetKindOf({ candidates: [target], entryType }: DictionaryCard): TargetKind {
  if (target?.kind === "voice") return "voice";
  if (target?.isPerson) return "person";
  return entryType === "alias" ? "entity" : "term";
}

export interface DictionaryAnswer {
  entryId: string;
  /** A node's id, a meaning in the user's words, or "reject". */
  choice: string;
  targetNodeId?: string;
}

/** The answer that gives a word this meaning: the picked node, else the target's if it is called so. */
export function meaningAnswer(
  { entryId, candidates: [target] }: DictionaryCard,
  text: string,
  pickedNodeId?: string,
): DictionaryAnswer {
  const nodeId = pickedNodeId ?? (text === target?.name ? target.nodeId : null);
  if (nodeId) return { entryId, choice: nodeId, targetNodeId: nodeId };
  // The bare word would reject the entry; the host trims the blank.
  return { entryId, choice: text === "reject" ? "reject " : text };
}
