import type { ContributionRecord } from "#store";

type Ordered = Pick<ContributionRecord, "createdAt" | "contribId" | "assertion">;

/** Writers number the contributions that they create at one instant. */
function sequenceOf({ assertion }: Ordered): number {
  const sequence = assertion.attributes?.seq;
  return typeof sequence === "number" ? sequence : 0;
}

export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}

/** Contributions made at one instant, by their number. */
export function compareSequence(a: Ordered, b: Ordered): number {
  return sequenceOf(a) - sequenceOf(b) || compareTexts(a.contribId, b.contribId);
}
