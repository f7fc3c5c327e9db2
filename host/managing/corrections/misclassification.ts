import { isBehaviorContribution, type ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { behaviorInputs, retractInferences } from "../signals/inference.ts";
import { SIGNAL_BLOCK_PREFIX } from "../signals/settings.ts";

/**
 * For somebody else's view that was taken for the user's: what was inferred from it about the user is removed,
 * and nothing is inferred from it again. The record's text and its author's claim stay.
 */
export function rollbackMisclassifiedCognition(
  store: SqliteStoreImpl,
  nodeId: string,
  at: string,
  changes: ChangeAccumulator,
): void {
  const ofNode = store.contributions.listConclusions("node", nodeId, ["active"]);
  const roots = new Set([nodeId, ...ofNode.flatMap((c) => behaviorInputs(c).nodeIds)]);
  for (const root of roots) {
    store.settings.set(`${SIGNAL_BLOCK_PREFIX}${root}`, { at, reason: "misclassification" });
  }
  const affected = store.contributions
    .listBehaviorInferences()
    .filter(isBehaviorContribution)
    .filter((inference) => behaviorInputs(inference).nodeIds.some((id) => roots.has(id)));
  for (const [memoryId, inferences] of Map.groupBy(affected, (c) => c.memoryId)) {
    const reason = "cognition:misclassification-rollback";
    retractInferences(store, memoryId, inferences, reason, changes);
  }
}
