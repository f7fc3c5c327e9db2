import type { Assertion, ContributionRecord } from "#store";
import { isOpinionKind } from "#vocabulary";
import type { PlacedAsset } from "./assets.ts";
import { union } from "./saying.ts";
import type { RunPublication } from "./run-publication.ts";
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
    const { inRun, earlier } = viewsGivenUp(run, contribution, run.nodeOf(asset.supersedesRef));
    for (const each of inRun) window.revise(each, { ...each.assertion, validTo: window.at });
    const givenUp = earlier.map(({ contribId }) => contribId);
    const linked: Assertion = {
      ...assertion,
      // A view to which its holder returns has no end any more.
      ...(inRun.length > 0 && assertion.validTo && { validTo: null }),
      // These end when the run has succeeded.
      ...(givenUp.length > 0 && { attributes: { ...assertion.attributes, givenUp } }),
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
 * The views that their holder gives up in the rest of the record, or in a later part of the conversation: "I'll
 * outsource it … no, I won't after all." Old and new view may belong to one node.
 */
function viewsGivenUp(
  { statements, before }: RunPublication,
  { memoryId, assertion: view }: ContributionRecord,
  supersededId: string | null,
): { inRun: ContributionRecord[]; earlier: ContributionRecord[] } {
  if (!supersededId || !isOpinionKind(view.kind ?? "")) return { inRun: [], earlier: [] };
  const isGivenUp = ({ assertion: said }: ContributionRecord) =>
    !said.validTo &&
    said.assertedBy === view.assertedBy &&
    (said.assertedName ?? null) === (view.assertedName ?? null) &&
    (supersededId !== memoryId || said.stance !== view.stance);
  return {
    inRun: statements.onNode(supersededId).all.filter(isGivenUp),
    earlier: before.statementsOn(supersededId).filter(isGivenUp),
  };
}
