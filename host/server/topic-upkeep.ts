import { resolveEngine, type AgentEngine } from "#engine";
import { setRunCompletedListener } from "#extraction";
import { hasActiveJobs } from "#intake";
import { setDeletedMembersReconciler, setMergedNodeReconciler } from "#managing";
import type { SqliteStoreImpl } from "#store";
import {
  reconcileDeletedMembers,
  reconcileMergedNode,
  reconcileWhenIdle,
  startGraphMaintenance,
} from "#topics";

/** Makes the topics of every served library follow its new and deleted records, and merged memories. */
export function connectTopics(): void {
  setRunCompletedListener((store, engine) => reconcileWhenIdle(store, engine, hasActiveJobs));
  setDeletedMembersReconciler(reconcileDeletedMembers);
  setMergedNodeReconciler(reconcileMergedNode);
}

/** Keeps a library's topics current with the default model, also when no record comes; returns the way to stop. */
export function startLocalGraphMaintenance(store: SqliteStoreImpl): () => void {
  return startGraphMaintenance(store, { getEngine: defaultEngine });
}

async function defaultEngine(): Promise<AgentEngine | null> {
  return (await resolveEngine().catch(() => null))?.engine ?? null;
}
