import type { ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";

/** The memories that have really gone. */
export type DeletedMembers = { nodeIds: string[]; eventIds: string[]; now: string };

/** Takes deleted memories out of the topics that hold them, inside the transaction that deletes them. */
export type ReconcileDeletedMembers = (
  store: SqliteStoreImpl,
  deleted: DeletedMembers,
  changes: ChangeAccumulator,
) => void;

let reconcile: ReconcileDeletedMembers = () => {};

/** Registers the function for it, which belongs to the topics; without it there are none to update. */
export function setDeletedMembersReconciler(reconciler: ReconcileDeletedMembers): void {
  reconcile = reconciler;
}

export const reconcileDeletedMembers: ReconcileDeletedMembers = (...args) => reconcile(...args);
