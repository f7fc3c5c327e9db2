/*
 * Rewrites the holder of an assertion where the user has said whose it is, before anything else is
 * computed from the contributions. The user's active corrections are gathered by the contribId
 * they point at, then laid over the matching assertions. Corrected contributions are copies, so
 * the stored records that were passed in stay as they are.
 */
import type { Assertion, ContributionRecord } from "#store";
import { compareTexts } from "#text";
import { isOpinionKind, type AssertedBy } from "#vocabulary";
import { compareSequence } from "./order.ts";

/** What the user said about whose assertion another contribution is. */
type AttributionCorrection = {
  contribId?: unknown;
  assertedBy?: AssertedBy;
  assertedName?: unknown;
  assertedEntityId?: unknown;
  attributionBasis?: unknown;
};

/**
 * The contributions as they hold after the user's latest corrections of their holders; the corrections
 * themselves are no contributions of content and are left out.
 */
export function correctedContributions(
  contributions: readonly ContributionRecord[],
): ContributionRecord[] {
  const corrections = new Map<unknown, AttributionCorrection>();
  // Sorted oldest first, so that a later correction of the same contribution overwrites an earlier
  // one in the map: of 2027 and 2028, 2028 holds.
  for (const contribution of contributions.filter(isActiveCorrection).toSorted(compareAge)) {
    const correction = contribution.assertion.attributes!.attributionCorrection;
    corrections.set((correction as AttributionCorrection).contribId, correction as object);
  }
  // Drops corrections of every status and origin, though only the user's active ones were
  // collected above.
  return contributions
    .filter(({ assertion }) => assertion.attributes?.attributionCorrection === undefined)
    .map((contribution) => {
      const correction = corrections.get(contribution.contribId);
      if (!correction) return contribution;
      return { ...contribution, assertion: corrected(contribution.assertion, correction) };
    });
}

function isActiveCorrection({ origin, status, assertion }: ContributionRecord): boolean {
  const correction = assertion.attributes?.attributionCorrection;
  return (
    origin === "user" &&
    status === "active" &&
    typeof correction === "object" &&
    correction !== null
  );
}

function compareAge(a: ContributionRecord, b: ContributionRecord): number {
  return compareTexts(a.createdAt, b.createdAt) || compareSequence(a, b);
}

function corrected(assertion: Assertion, correction: AttributionCorrection): Assertion {
  // Name and entity come from the correction alone. One that it doesn't give becomes null, so the
  // former holder's name can't stay beside the new holder.
  const { assertedBy = "unknown", assertedName, assertedEntityId, attributionBasis } = correction;
  const changed: Assertion = {
    ...assertion,
    assertedBy,
    assertedName: typeof assertedName === "string" ? assertedName : null,
    assertedEntityId: typeof assertedEntityId === "string" ? assertedEntityId : null,
    attributionBasis: attributionBasis === "explicit" ? "explicit" : "user_confirmed",
    attributes: { ...assertion.attributes, attributionAudit: correction },
  };
  // Tested on kind and class, which a correction doesn't change, so an opinion filed as knowledge
  // moves to cognition whoever now holds it.
  if (isOpinion(assertion)) changed.assetClass = "cognition";
  if (assertedBy === "user" && assertion.stance === "quoted") changed.stance = "undecided";
  return changed;
}

/** An opinion is somebody's cognition, also where it was taken for knowledge. */
export function isOpinion({ assetClass, kind }: Pick<Assertion, "assetClass" | "kind">): boolean {
  return (assetClass === "knowledge" || assetClass === "cognition") && isOpinionKind(kind ?? "");
}
