import type { ContributionRecord } from "#store";
import { isOpinion } from "./corrections.ts";

// Which of a memory's contributions still say how things are. The others stay as its history.

/** Whether its holder has given up the view. An event's `validTo` tells something else: when it was over. */
export function hasEnded({ assertion }: ContributionRecord): boolean {
  return isOpinion(assertion) && Boolean(assertion.validTo);
}

/** Whether the contribution is the user's own wording of the memory. */
export function setsWording({ origin, assertion: { fields = [] } }: ContributionRecord): boolean {
  return origin === "user" && (fields.includes("description") || fields.includes("body"));
}

/**
 * Tells when the user's rewording replaced a contribution, or null. It replaces the earlier ones, and what the
 * same texts say when they are read again. `contributions` are those of the memory in any status.
 */
export function rewordings(
  contributions: readonly ContributionRecord[],
  valid: readonly ContributionRecord[],
): (contribution: ContributionRecord) => string | null {
  const at = valid.findLastIndex(setsWording);
  if (at < 0) return () => null;
  const { createdAt } = valid[at]!;
  const before = new Set(valid.slice(0, at));
  const isRead = textsOf(
    contributions.filter((contribution) => contribution.createdAt < createdAt),
  );
  return (contribution) => {
    const isReplaced =
      before.has(contribution) || (contribution.origin === "extract" && isRead(contribution));
    return isReplaced ? createdAt : null;
  };
}

/**
 * Tells whether a contribution comes from a text that these come from too. That is another version of their
 * record, and in the same version the same passages: a conversation grows, and what is added to it is new.
 */
function textsOf(
  known: readonly ContributionRecord[],
): (contribution: ContributionRecord) => boolean {
  const records = new Set(known.map(({ sourceId }) => sourceId));
  const versions = Map.groupBy(known, versionOf);
  const passages = new Map<string, Set<string>>();
  return (contribution) => {
    if (!records.has(contribution.sourceId)) return false;
    const version = versionOf(contribution);
    const ofVersion = versions.get(version);
    if (!ofVersion) return true;
    // Much is told of some people, and few of their records have grown since.
    const read = passages.getOrInsertComputed(
      version,
      () => new Set(ofVersion.flatMap(({ coverage }) => coverage.anchors)),
    );
    return contribution.coverage.anchors.some((anchor) => read.has(anchor));
  };
}

function versionOf({ sourceId, contentVersion }: ContributionRecord): string {
  return `${sourceId} ${contentVersion}`;
}

/**
 * The contributions, where a rewording by the user takes over the holder and the stance of what it rewords:
 * "I like green tea", corrected to "black tea", still tells what the user likes. An assistant's view that
 * the user has corrected is no longer the assistant's.
 */
export function withHolders(valid: readonly ContributionRecord[]): readonly ContributionRecord[] {
  if (!valid.some(isRewording)) return valid;
  const ofUser = valid.findLast((c) => c.origin === "user" && hasHolder(c));
  const reworded = (ofUser ?? valid.find(hasHolder))?.assertion;
  if (!reworded || reworded.assertedBy === "assistant") return valid;
  const { assetClass, kind, stance } = reworded;
  const { assertedBy, assertedName, assertedEntityId, attributionBasis } = reworded;
  const holder = { assertedBy, assertedName, assertedEntityId, attributionBasis };
  return valid.map((contribution) => {
    if (!isRewording(contribution)) return contribution;
    const assertion = { assetClass, kind, stance, ...holder, ...contribution.assertion };
    return { ...contribution, assertion };
  });
}

function hasHolder({ assertion }: ContributionRecord): boolean {
  return assertion.assertedBy !== undefined;
}

function isRewording({ memoryKind, origin, assertion }: ContributionRecord): boolean {
  const { name, description, assertedBy } = assertion;
  return (
    memoryKind === "node" &&
    origin === "user" &&
    assertedBy === undefined &&
    (name !== undefined || description !== undefined)
  );
}
