import { stagedWindowOf } from "#publishing";
import type { Assertion, SqliteStoreImpl } from "#store";
import { isToldOf, keptBy, redactReferences, redactSaying } from "./redact-saying.ts";
import type { SaidWords } from "./said-words.ts";
import { TOMBSTONE } from "./tombstone.ts";

/** Redacts the stored answers of the record's runs, from which an interrupted run would publish again. */
export function redactStaged(
  store: SqliteStoreImpl,
  sourceId: string,
  { ofPassage, ofRecord }: SaidWords,
): void {
  const isTold = isToldOf(ofRecord);
  const isKept = keptBy(ofRecord);
  for (const { runId } of store.runs.listRunsBySource(sourceId)) {
    for (const window of store.runs.listWindows(runId)) {
      const staged = stagedWindowOf(window);
      if (!staged) {
        // A half-finished answer may quote the removed text, and its window is read again anyway.
        if (window.staged) store.runs.upsertWindow({ ...window, staged: null });
        continue;
      }
      const redact = <Item extends { change: object; quotes: readonly object[] }>(item: Item) => {
        const isConcerned = JSON.stringify(item.quotes).includes(TOMBSTONE);
        const change = redactSaying(item.change as Assertion, isConcerned ? ofPassage : ofRecord);
        return { ...item, change: redactReferences(change, isKept) };
      };
      const redacted = {
        ...staged,
        summary: ofRecord(staged.summary),
        tags: staged.tags.filter(keptBy(ofPassage)),
        assets: staged.assets.map(redact),
        edges: staged.edges.filter(({ change }) => isKept(change.from) && isKept(change.to)),
        events: staged.events.map(redact),
        dictionary: staged.dictionary.filter((word) => !isTold(word)),
        entities: staged.entities.filter(isKept),
        dropped: staged.dropped.map((item) => ({ ...item, name: ofPassage(item.name) })),
      };
      store.runs.upsertWindow({ ...window, staged: redacted });
    }
  }
}
