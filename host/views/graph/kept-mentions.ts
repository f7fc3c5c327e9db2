import type { SqliteStoreImpl } from "#store";
import { mentionsIn, type Mention } from "#topics";

type ByRecord = Map<string, { stamp: string; mentions: Mention[] }>;

const keptOf = new WeakMap<SqliteStoreImpl, ByRecord>();

/**
 * Finds mentions for one view, and reads again only the records whose text or names have changed since the
 * last. What this view doesn't ask for is forgotten.
 */
export function keptMentions(store: SqliteStoreImpl): typeof mentionsIn {
  const before = keptOf.get(store);
  const now: ByRecord = new Map();
  keptOf.set(store, now);
  return (_, sourceId, entities) => {
    const text = [store.chunks.stampOf(sourceId), store.privacy.countRedactions(sourceId)];
    const stamp = JSON.stringify([text, entities]);
    const known = before?.get(sourceId);
    const mentions =
      known?.stamp === stamp ? known.mentions : mentionsIn(store, sourceId, entities);
    now.set(sourceId, { stamp, mentions });
    return mentions;
  };
}
