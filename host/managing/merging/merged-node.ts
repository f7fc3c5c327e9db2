import type { ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { reboundEvidenceId } from "./rebind.ts";

/** A node that has become part of another. */
export type MergedNode = { droppedId: string; keptId: string; now: string };

/** Leads what the topics know of a merged node to the one that stays, inside the transaction that merges them. */
export type ReconcileMergedNode = (
  store: SqliteStoreImpl,
  merged: MergedNode,
  changes: ChangeAccumulator,
) => void;

let reconcile: ReconcileMergedNode = () => {};

/** Installs what keeps the topics; until then a library has none. */
export function setMergedNodeReconciler(reconciler: ReconcileMergedNode): void {
  reconcile = reconciler;
}

export const reconcileMergedNode: ReconcileMergedNode = (...args) => reconcile(...args);

/** The same evidence, as it is found once the dropped node has been merged. */
export function evidenceAfterMerge(
  store: SqliteStoreImpl,
  evidenceIds: readonly string[],
  { droppedId, keptId }: Pick<MergedNode, "droppedId" | "keptId">,
): string[] {
  return evidenceIds.map((id) =>
    store.evidence.get(id)?.memoryId === droppedId ? reboundEvidenceId(id, keptId) : id,
  );
}
