import type { SqliteStoreImpl } from "#store";
import type { RecallTarget } from "../request.ts";
import type { Passage } from "../retrieval-units.ts";
import { passagesOf, RETRIEVAL_MODEL_REVISION } from "./passages.ts";

/** The vectors of each text; null for one that the model can't read. */
export type ReadTexts = (texts: readonly string[]) => Promise<(readonly Float32Array[] | null)[]>;

export type IndexedPassage = { passage: Passage; vectors: readonly Float32Array[] };

const BATCH = 4;

/**
 * Brings the stored vectors of a memory up to date and returns those that are new, or null when the
 * memory changed meanwhile: what was made from its earlier texts is not stored.
 */
export async function indexMemory(
  store: SqliteStoreImpl,
  target: RecallTarget,
  read: ReadTexts,
): Promise<IndexedPassage[] | null> {
  const { retrieval } = store;
  const passages = passagesOf(store, target);
  const keys = passages.map(({ unitKey }) => unitKey);
  retrieval.prune(target.kind, target.memoryId, keys);
  const missing = passages.filter(({ unitKey, textHash }) => {
    const stored = retrieval.state(unitKey);
    return stored?.textHash !== textHash || stored.modelRevision !== RETRIEVAL_MODEL_REVISION;
  });
  const indexed: IndexedPassage[] = [];
  for (let first = 0; first < missing.length; first += BATCH) {
    const batch = missing.slice(first, first + BATCH);
    const answers = await read(batch.map(({ text }) => text));
    for (const [index, passage] of batch.entries()) {
      const vectors = answers[index];
      if (vectors) indexed.push({ passage, vectors });
      else console.warn(`[retrieval] passage skipped: ${passage.unitKey}`);
    }
  }
  if (indexed.length === 0) return indexed;

  const current = new Map(passagesOf(store, target).map((unit) => [unit.unitKey, unit.textHash]));
  const isCurrent = indexed.every(
    ({ passage }) => current.get(passage.unitKey) === passage.textHash,
  );
  if (!isCurrent) return null;
  // All or none: a claim with any vector counts as indexed.
  store.transaction(() => {
    for (const { passage, vectors } of indexed) {
      retrieval.replace({ ...passage, modelRevision: RETRIEVAL_MODEL_REVISION }, vectors);
    }
  });
  return indexed;
}
