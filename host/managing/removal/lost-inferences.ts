import type { ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { behaviorInputs, inferencesFrom, retractInferences } from "../signals/inference.ts";

/**
 * An opinion of the user's that was inferred from somebody's view repeats that view's words. Without the view's
 * evidence no reader may see it, so it goes too; what the user has said about it stays. Returns the deleted nodes.
 */
export function deleteLostInferences(
  store: SqliteStoreImpl,
  viewIds: readonly string[],
  changes: ChangeAccumulator,
): string[] {
  const isLost = (evidenceId: string) => store.evidence.get(evidenceId)?.status !== "active";
  const lost = inferencesFrom(store, new Set(viewIds)).filter((inference) =>
    behaviorInputs(inference).evidenceIds.some(isLost),
  );
  const deletedIds: string[] = [];
  for (const [nodeId, inferences] of Map.groupBy(lost, ({ memoryId }) => memoryId)) {
    const said = store.contributions.listByMemory("node", nodeId);
    if (said.some(({ origin }) => origin === "user")) {
      retractInferences(store, nodeId, inferences, "delete-sources", changes);
    } else {
      deletedIds.push(nodeId);
    }
  }
  store.admin.deleteNodes(deletedIds);
  changes.add({ nodeIds: deletedIds });
  return deletedIds;
}
