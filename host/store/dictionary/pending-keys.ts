import { toJson } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { namedSources, wordKeys, type DictionaryEntry } from "./dictionary-entries.ts";

// Unanswered words pile up by the thousands, and each new record looks up those that it contains. An index
// of its own spares reading them all.

/** The key of the entries that name a source. It begins with a space, which no word's key holds. */
export function sourceKey(sourceId: string): string {
  return ` ${sourceId}`;
}

/** Keeps an entry findable by its words and its sources for as long as it is pending. */
export function writePendingKeys(db: SqlDatabase, entry: DictionaryEntry): void {
  db.prepare("DELETE FROM dictionary_keys WHERE entry_id = ?").run(entry.entryId);
  if (entry.status !== "pending") return;
  const keys = [...wordKeys(entry), ...namedSources(entry).map(sourceKey)];
  db.prepare("INSERT INTO dictionary_keys (key, entry_id) SELECT value, ? FROM json_each(?)").run(
    entry.entryId,
    toJson(keys),
  );
}
