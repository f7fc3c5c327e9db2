import type { Assertion } from "#store";
import type { PlacedAsset } from "./assets.ts";
import { union } from "./saying.ts";
import type { WindowPublication } from "./window-publication.ts";

/**
 * Links the window's statements to what they refer to. Only now everything that the window names has its
 * place, whichever order the model listed it in.
 */
export function linkStatements(window: WindowPublication, placed: readonly PlacedAsset[]): void {
  const { run } = window;
  for (const { asset, contribution } of placed) {
    const { assertion, memoryId } = contribution;
    const entities = (asset.aboutRefs ?? []).map((reference) => run.entityOf(reference));
    const events = (asset.eventRefs ?? []).map((reference) => run.eventOf(reference));
    const otherNode = (...nodeIds: (string | null | undefined)[]) =>
      nodeIds.find((nodeId) => nodeId && nodeId !== memoryId) ?? null;
    const linked: Assertion = {
      ...assertion,
      assertedEntityId: run.entityOf(asset.assertedRef) ?? assertion.assertedEntityId ?? null,
      aboutEntityIds: union(
        assertion.aboutEntityIds,
        entities.filter((id) => id !== null),
      ),
      sourceEventIds: union(
        assertion.sourceEventIds,
        events.filter((id) => id !== null),
      ),
      anchorId: otherNode(assertion.anchorId, run.nodeOf(asset.anchorRef)),
      supersedesId: otherNode(assertion.supersedesId, run.nodeOf(asset.supersedesRef)),
    };
    if (JSON.stringify(linked) !== JSON.stringify(assertion)) window.revise(contribution, linked);
  }
}
