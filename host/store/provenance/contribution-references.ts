import type { Assertion } from "./contributions.ts";

const SINGLE_REFERENCES = [
  "assertedEntityId",
  "subjectId",
  "projectId",
  "ownerId",
  "entityId",
  "anchorId",
] as const;

const REFERENCE_LISTS = ["aboutEntityIds", "participants"] as const;

/** A user's correction of who said something; it names the contribution that it corrects. */
type Correction = { contribId?: unknown; assertedEntityId?: unknown };

/**
 * The nodes and contributions that an assertion refers to; when one of them is merged,
 * the reference must change.
 */
export function referencesOf(assertion: Assertion): string[] {
  const correction = correctionOf(assertion);
  const ids = [
    ...SINGLE_REFERENCES.map((key) => assertion[key]),
    ...REFERENCE_LISTS.flatMap((key) => assertion[key]),
    correction?.assertedEntityId,
    correction?.contribId,
  ];
  return [...new Set(ids)].filter((id) => typeof id === "string");
}

/** The assertion with every reference replaced for which `replacements` has another id. */
export function repointAssertion(
  assertion: Assertion,
  replacements: ReadonlyMap<unknown, string>,
): Assertion {
  const repointed: Assertion = { ...assertion };
  for (const key of SINGLE_REFERENCES) {
    const kept = replacements.get(assertion[key]);
    if (kept) repointed[key] = kept;
  }
  for (const key of REFERENCE_LISTS) {
    const ids = assertion[key];
    if (!ids?.some((id) => replacements.has(id))) continue;
    repointed[key] = [...new Set(ids.map((id) => replacements.get(id) ?? id))];
  }
  const correction = correctionOf(assertion);
  if (correction) {
    const { contribId, assertedEntityId } = correction;
    repointed.attributes = {
      ...assertion.attributes,
      attributionCorrection: {
        ...correction,
        ...(replacements.has(contribId) && { contribId: replacements.get(contribId) }),
        ...(replacements.has(assertedEntityId) && {
          assertedEntityId: replacements.get(assertedEntityId),
        }),
      },
    };
  }
  return repointed;
}

function correctionOf({ attributes }: Assertion): Correction | null {
  const correction = attributes?.attributionCorrection;
  return typeof correction === "object" ? correction : null;
}
