import { nowIso, type Assertion, type MemoryRef, type SqliteStoreImpl } from "#store";

/**
 * Copies everything that was ever said about a memory, with its evidence, onto another one of the same
 * kind; the originals stay as retired history. Returns the new contributions' ids by the old ones.
 */
export function rebindContributions(
  store: SqliteStoreImpl,
  { memoryKind, memoryId }: MemoryRef,
  targetId: string,
  patch: Partial<Assertion> = {},
): Map<string, string> {
  const suffix = targetId.slice(-6);
  const newEvidenceId = (evidenceId: string) => reboundEvidenceId(evidenceId, targetId);
  const newIds = new Map<string, string>();
  const updatedAt = nowIso();
  for (const contribution of store.contributions.listByMemory(memoryKind, memoryId)) {
    const { contribId, assertion } = contribution;
    const newId = `${contribId.replace(/^contrib_/, "contrib_r_")}_${suffix}`;
    newIds.set(contribId, newId);
    const evidenceIds = assertion.evidenceIds.map(newEvidenceId);
    store.contributions.insert({
      ...contribution,
      contribId: newId,
      memoryId: targetId,
      assertion: { ...assertion, ...patch, evidenceIds },
      updatedAt,
    });
  }
  const evidence = store.evidence.listByMemory(memoryKind, memoryId);
  store.evidence.insertMany(
    evidence.map((original) => ({
      ...original,
      evidenceId: newEvidenceId(original.evidenceId),
      contribId: newIds.get(original.contribId) ?? original.contribId,
      memoryId: targetId,
    })),
  );
  retireMemory(store, { memoryKind, memoryId });
  return newIds;
}

/** The id that a piece of evidence has once it was copied onto another memory. */
export function reboundEvidenceId(evidenceId: string, targetId: string): string {
  return `${evidenceId}_r${targetId.slice(-6)}`;
}

/** Retires all contributions of a memory that is being removed: they stay as history, but can't restore it. */
export function retireMemory(store: SqliteStoreImpl, { memoryKind, memoryId }: MemoryRef): void {
  const contributions = store.contributions.listByMemory(memoryKind, memoryId);
  const evidence = store.evidence.listByMemory(memoryKind, memoryId);
  const contribIds = contributions.map(({ contribId }) => contribId);
  store.contributions.setStatus(contribIds, "retired", nowIso());
  store.evidence.setStatus(
    evidence.map(({ evidenceId }) => evidenceId),
    "retired",
  );
}
