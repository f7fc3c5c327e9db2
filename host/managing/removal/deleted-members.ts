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

/** Installs what keeps the topics; until then a library has none. */
export function setDeletedMembersReconciler(reconciler: ReconcileDeletedMembers): void {
  reconcile = reconciler;
}

export const reconcileDeletedMembers: ReconcileDeletedMembers = (...args) => reconcile(...args);
