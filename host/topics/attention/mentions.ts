import type { SqliteStoreImpl } from "#store";
import { isWholeName, lowerCase } from "#text";

/** Where an entity is named in a record. */
export type Mention = { nodeId: string; chunkId: string; start: number; end: number };

/** An entity with the names to look for, the longest first. */
export type NamedEntity = { nodeId: string; names: SearchedName[] };

export type SearchedName = { name: string; inAnyCase: boolean };

/**
 * One character would be found everywhere. "New remote control" is meant by "a new remote control", but "Will",
 * "May" and an alias such as "project manager" are common words as well, so their capitals count.
 */
export function searchedNames(name: string, aliases: readonly string[]): SearchedName[] {
  const hasWords = /\S\s+\S/.test(name);
  return [...new Set([name, ...aliases])]
    .filter(({ length }) => length >= 2)
    .toSorted((a, b) => b.length - a.length)
    .map((each) => ({ name: each, inAnyCase: hasWords && each === name }));
}

/** The mentions of the entities in the text of a record, whoever may read it. Each chunk is read once for all. */
export function mentionsIn(
  store: SqliteStoreImpl,
  sourceId: string,
  entities: readonly NamedEntity[],
): Mention[] {
  const mentions: Mention[] = [];
  for (const [chunkId, content] of store.chunks.textsOf(sourceId)) {
    const text = { content, inLowerCase: lowerCase(content) };
    for (const { nodeId, names } of entities) {
      for (const span of spansOf(names, text)) mentions.push({ nodeId, chunkId, ...span });
    }
  }
  return mentions;
}

type Text = { content: string; inLowerCase: string };

/** A name inside a longer one that was found before is not counted again. */
function spansOf(names: readonly SearchedName[], { content, inLowerCase }: Text) {
  const taken: { start: number; end: number }[] = [];
  for (const { name, inAnyCase } of names) {
    const text = inAnyCase ? inLowerCase : content;
    const wanted = inAnyCase ? lowerCase(name) : name;
    for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) {
      if (!isWholeName(text, at, wanted)) continue;
      const span = { start: at, end: at + wanted.length };
      if (taken.every(({ start, end }) => end <= span.start || start >= span.end)) taken.push(span);
    }
  }
  return taken;
}
