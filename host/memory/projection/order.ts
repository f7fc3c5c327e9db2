import type { ContributionRecord } from "#store";
import { compareTexts } from "#text";

type Ordered = Pick<ContributionRecord, "createdAt" | "contribId" | "assertion">;

/** Writers number the contributions that they create at one instant. */
function sequenceOf({ assertion }: Ordered): number {
  const sequence = assertion.attributes?.seq;
  return typeof sequence === "number" ? sequence : 0;
}

/** Contributions made at one instant, by their number. */
export function compareSequence(a: Ordered, b: Ordered): number {
  return sequenceOf(a) - sequenceOf(b) || compareTexts(a.contribId, b.contribId);
}
