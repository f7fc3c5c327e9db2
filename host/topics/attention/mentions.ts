import type { SqliteStoreImpl } from "#store";
import { isWholeName } from "#text";

/** Where an entity is named in a record. */
export type Mention = { nodeId: string; chunkId: string; start: number; end: number };

/** An entity with the names to look for, the longest first. */
export type NamedEntity = { nodeId: string; names: string[] };

/** One character would be found everywhere. */
export function searchedNames(name: string, aliases: readonly string[]): string[] {
  return [...new Set([name, ...aliases])]
    .filter(({ length }) => length >= 2)
    .toSorted((a, b) => b.length - a.length);
}

/** The mentions of the entities in the text of a record, whoever may read it. Each chunk is read once for all. */
export function mentionsIn(
  store: SqliteStoreImpl,
  sourceId: string,
  entities: readonly NamedEntity[],
): Mention[] {
  const mentions: Mention[] = [];
  for (const [chunkId, content] of store.chunks.textsOf(sourceId)) {
    for (const { nodeId, names } of entities) {
      for (const span of spansOf(names, content)) mentions.push({ nodeId, chunkId, ...span });
    }
  }
  return mentions;
}

/** A name inside a longer one that was found before is not counted again. */
function spansOf(names: readonly string[], text: string): { start: number; end: number }[] {
  const taken: { start: number; end: number }[] = [];
  for (const name of names) {
    for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + name.length)) {
      if (!isWholeName(text, at, name)) continue;
      const span = { start: at, end: at + name.length };
      if (taken.every(({ start, end }) => end <= span.start || start >= span.end)) taken.push(span);
    }
  }
  return taken;
}
