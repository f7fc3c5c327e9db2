import type { Assertion, ContributionRecord } from "#store";
import { isOpinionKind } from "#vocabulary";
import type { PlacedAsset } from "./assets.ts";
import { union } from "./saying.ts";
import type { WindowPublication } from "./window-publication.ts";

/**
 * Links the window's statements to what they refer to. This comes last, since the model may list a
 * reference before the item that it means.
 */
export function linkStatements(window: WindowPublication, placed: readonly PlacedAsset[]): void {
  const { run } = window;
  for (const { asset, contribution } of placed) {
    const { assertion, memoryId } = contribution;
    const entities = (asset.aboutRefs ?? []).map((reference) => run.entityOf(reference));
    const events = (asset.eventRefs ?? []).map((reference) => run.eventOf(reference));
    const otherNode = (...nodeIds: (string | null | undefined)[]) =>
      nodeIds.find((nodeId) => nodeId && nodeId !== memoryId) ?? null;
    const replacesOwnView = endEarlierViews(window, contribution, run.nodeOf(asset.supersedesRef));
    const linked: Assertion = {
      ...assertion,
      // A view to which its holder returns has no end any more.
      ...(replacesOwnView && assertion.validTo && { validTo: null }),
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

/**
 * Ends the views that their holder gives up later in the record, or in a later part of the conversation: "I'll
 * outsource it … no, I won't after all." Old and new view may belong to one node. Returns whether any has ended.
 */
function endEarlierViews(
  window: WindowPublication,
  { memoryId, assertion: view }: ContributionRecord,
  supersededId: string | null,
): boolean {
  if (!supersededId || !isOpinionKind(view.kind ?? "")) return false;
  const { statements, before } = window.run;
  const ended = [...before.statementsOn(supersededId), ...statements.onNode(supersededId).all]
    .map((earlier) => ({ earlier, said: earlier.assertion }))
    .filter(({ said }) => said.assertedBy === view.assertedBy && !said.validTo)
    .filter(({ said }) => (said.assertedName ?? null) === (view.assertedName ?? null))
    .filter(({ said }) => supersededId !== memoryId || said.stance !== view.stance);
  for (const { earlier, said } of ended) window.revise(earlier, { ...said, validTo: window.at });
  return ended.length > 0;
}
