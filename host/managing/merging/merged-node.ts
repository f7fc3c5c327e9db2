import type { ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { reboundEvidenceId } from "./rebind.ts";

/** A node that has become part of another. */
export type MergedNode = { droppedId: string; keptId: string; now: string };

/** Updates the topics in which a merged node occurs, inside the transaction that merges it. */
export type ReconcileMergedNode = (
  store: SqliteStoreImpl,
  merged: MergedNode,
  changes: ChangeAccumulator,
) => void;

let reconcile: ReconcileMergedNode = () => {};

/** Registers the function for it, which belongs to the topics; without it there are none to update. */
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
