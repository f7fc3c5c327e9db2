import type { DictionaryEntry, SqliteStoreImpl, TagUsage } from "#store";
import { groupByTerm, type TermGroup } from "./term-groups.ts";

const PENDING_PER_SOURCE = 200;
const TAGS_BY_USAGE = 500;

/** The words and tags that a job's records brought, which are to be tidied up. */
export type Batch = {
  groups: TermGroup[];
  /** The records' tags, the most frequent in the batch first. */
  tags: TagUsage[];
  /** The library's other tags, the most used first. */
  otherTags: TagUsage[];
};

const { compare } = new Intl.Collator("zh");

export function readBatch(store: SqliteStoreImpl, sourceIds: readonly string[]): Batch {
  const sources = [...new Set(sourceIds)];
  const pending = new Map<string, DictionaryEntry>();
  for (const sourceId of sources) {
    for (const entry of store.dictionary.listPendingBySource(sourceId, PENDING_PER_SOURCE)) {
      pending.set(entry.entryId, entry);
    }
  }

  const counts = new Map<string, number>();
  for (const tags of store.tags.listForSources(sources).values()) {
    for (const { tagId } of tags) counts.set(tagId, (counts.get(tagId) ?? 0) + 1);
  }
  const countOf = ({ tagId }: TagUsage) => counts.get(tagId) ?? 0;
  const used = store.tags.listByUsage(TAGS_BY_USAGE);
  return {
    groups: groupByTerm([...pending.values()].toSorted((a, b) => compare(textOf(a), textOf(b)))),
    tags: used
      .filter(countOf)
      .toSorted((a, b) => countOf(b) - countOf(a) || compare(a.name, b.name)),
    otherTags: used.filter((tag) => !countOf(tag)),
  };
}

/** A sort key: the same entries come in the same order, whenever they were written. */
function textOf({ term, entryType, scopeDomain, exampleSpan, targetNodeId }: DictionaryEntry) {
  return [term, entryType, scopeDomain, exampleSpan, targetNodeId ?? ""].join("\0");
}
