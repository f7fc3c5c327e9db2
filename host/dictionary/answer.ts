import { confirmDictionaryEntry } from "#managing";
import type { DictionaryEntry, SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";

/**
 * Settles what a word means: a node's id, an entity's name, or any other words of the user's. The same
 * question under another spelling goes.
 */
export function confirmWord(store: SqliteStoreImpl, entry: DictionaryEntry, meaning: string): void {
  store.transaction(() => {
    const twins = twinsOf(store, entry);
    confirmDictionaryEntry(store, entry.entryId, nodeMeant(store, meaning) ?? meaning);
    for (const twin of twins) forgetWord(store, twin);
  });
}

/** The word needs no question, in no spelling. */
export function rejectWord(store: SqliteStoreImpl, entry: DictionaryEntry): void {
  store.transaction(() => {
    for (const { entryId } of [entry, ...twinsOf(store, entry)]) store.dictionary.reject(entryId);
  });
}

/** As if the word had never been met: a later record may ask about it again. */
export function forgetWord(store: SqliteStoreImpl, entry: DictionaryEntry): void {
  store.transaction(() => {
    store.dictionary.clearSourceStates(entry);
    store.dictionary.remove(entry.entryId);
  });
}

function twinsOf(store: SqliteStoreImpl, { entryId, term, entryType }: DictionaryEntry) {
  return store.dictionary
    .listPendingByTerm(term, entryType)
    .filter((other) => other.entryId !== entryId);
}

function nodeMeant(store: SqliteStoreImpl, meaning: string): string | null {
  if (store.graph.getNode(meaning)) return meaning;
  const entity = store.graph.names
    .called([normalizeName(meaning)], null)
    .find(({ name, aliases }) => [name, ...aliases].map(plain).includes(plain(meaning)));
  return entity?.nodeId ?? null;
}

const plain = (name: string) => name.trim().toLowerCase();
