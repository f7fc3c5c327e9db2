import { isBehaviorContribution, type ChangeAccumulator } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { behaviorInputs, retractInferences } from "../signals/inference.ts";
import { SIGNAL_PROMOTION_PREFIX } from "../signals/settings.ts";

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
  const deletedIds: string[] = [];
  for (const nodeId of inferredFrom(store, viewIds)) {
    const said = store.contributions.listByMemory("node", nodeId);
    const inferences = said.filter(isBehaviorContribution);
    if (!inferences.some((each) => behaviorInputs(each).evidenceIds.some(isLost))) continue;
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

/** The opinions that views have become, also those that the user has objected to since. */
function inferredFrom(store: SqliteStoreImpl, viewIds: readonly string[]): string[] {
  return viewIds.flatMap((viewId) => {
    const promotion = store.settings.get(`${SIGNAL_PROMOTION_PREFIX}${viewId}`);
    return (promotion as { nodeId: string } | null)?.nodeId ?? [];
  });
}
