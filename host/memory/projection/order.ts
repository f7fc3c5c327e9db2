import type { ContributionRecord } from "#store";
import { compareTexts } from "#text";

type Ordered = Pick<ContributionRecord, "createdAt" | "contribId" | "assertion">;

/** The number by which writers order contributions with the same timestamp. */
function sequenceOf({ assertion }: Ordered): number {
  const sequence = assertion.attributes?.seq;
  return typeof sequence === "number" ? sequence : 0;
}

/** Orders contributions with the same timestamp. */
export function compareSequence(a: Ordered, b: Ordered): number {
  return sequenceOf(a) - sequenceOf(b) || compareTexts(a.contribId, b.contribId);
}
