import { reproject, withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import { snapshot } from "../snapshot.ts";
import { insertUserContribution } from "../user-contribution.ts";

/**
 * Confirms what a word of the user's stands for: a node, or a full name that the user typed. A node is
 * found under the word from now on.
 */
export function confirmDictionaryEntry(
  store: SqliteStoreImpl,
  entryId: string,
  target: string,
): MemoryTxResult<{ aliasWritten: boolean }> {
  return withMemoryTx(store, `dictionary:${entryId}`, (changes) => {
    const entry = store.dictionary.get(entryId);
    if (!entry) return { aliasWritten: false };
    store.dictionary.confirm(entryId, target);
    const node = store.graph.getNode(target);
    if (!node) return { aliasWritten: false };

    const known = new Set([node.name, ...node.aliases].map(normalizeName));
    const fresh = [entry.term, ...entry.aliases].flatMap((word) => {
      const alias = word.trim();
      const key = normalizeName(alias);
      if (!key || known.has(key)) return [];
      known.add(key);
      return alias;
    });
    if (fresh.length === 0) return { aliasWritten: false };
    const snapshotId = snapshot(store, {
      operation: "correct",
      requestText: `词典确认:${entry.term} → ${node.name}`,
      targets: [target],
      fields: ["aliases"],
      beforeState: { aliases: node.aliases },
      afterState: { aliases: [...node.aliases, entry.term] },
    });
    const naming = { aliases: fresh, attributes: { metadataOnly: true } };
    insertUserContribution(store, "node", target, naming, snapshotId, changes);
    reproject(store, "node", target, "dictionary-alias", changes);
    return { aliasWritten: true };
  });
}
