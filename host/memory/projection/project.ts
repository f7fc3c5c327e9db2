/*
 * Folds a memory's contributions and evidence into one view of it. The contributions are first
 * corrected, filtered and put in order of precedence, and the steps after that rely on this order
 * to decide whose value wins. The representative is chosen before the fields, and the reason for
 * holding a memory back comes last, as it needs the representative, the claims and the fields.
 * Readers that want only claims go through the same ordering and the same claimsOf, so the two
 * paths agree.
 */
import type { ContributionRecord, EvidenceRecord } from "#store";
import { compareTexts } from "#text";
import type { CandidateReason, LifecycleStatus } from "#vocabulary";
import { assistantRecallable } from "./assistant-recallable.ts";
import { isGraphInference } from "./audits.ts";
import {
  hasMatchedEvidence,
  isMetadataOnly,
  toClaim,
  type EvidenceByContribution,
} from "./claims.ts";
import { correctedContributions } from "./corrections.ts";
import { joinedDescription, mergedAttributes, representativeFields, unionOf } from "./fields.ts";
import { compareSequence } from "./order.ts";
import { hasEnded, rewordings, setsWording, withHolders } from "./standing.ts";
import type { ProjectedClaim, ProjectedFields, Projection, ProjectionInput } from "./projection.ts";

/** Set by what supersedes or disputes a memory; no contribution brings it back. */
export const TERMINAL: readonly LifecycleStatus[] = ["superseded", "disputed", "expired"];

/** Computes a memory's current view. What is stored and what is shown come from this one function. */
export function project({ contributions, evidence, existing }: ProjectionInput): Projection {
  const valid = validContributions(contributions);
  const activeEvidence = activeByContribution(evidence);
  const lockedFields = valid.flatMap((c) =>
    c.origin === "user" ? (c.assertion.fields ?? []) : [],
  );
  // Stored locks are kept even when the contribution that set them no longer counts; nothing here
  // unlocks a field.
  const userLockedFields = [...new Set([...(existing?.userLockedFields ?? []), ...lockedFields])];
  const representative = representativeOf(valid, activeEvidence);
  // Follows the order of precedence and leaves out evidence of contributions that don't count,
  // even where that evidence is active.
  const evidenceIds = valid
    .flatMap(({ contribId }) => activeEvidence.get(contribId) ?? [])
    .map(({ evidenceId }) => evidenceId);
  const fields = fieldsOf(valid, representative, userLockedFields, evidenceIds);
  const claims = claimsOf(contributions, valid, activeEvidence);
  // Only an ending is taken over from the stored row. A stored "candidate" or "active" is computed
  // anew each time.
  const ended = TERMINAL.find((status) => status === existing?.lifecycleStatus);
  const candidateReason = ended ? null : candidateReasonOf(valid, representative, claims, fields);

  return {
    fields,
    lifecycleStatus: ended ?? (candidateReason ? "candidate" : "active"),
    candidateReason,
    verificationStatus: existing?.verificationStatus ?? "unverified",
    userLockedFields,
    provisional: valid.length > 0 && valid.every(({ status }) => status === "provisional"),
    claims,
    derivedFromContribs: contributions.filter(isValid).map(({ contribId }) => contribId),
    sourceIds: [...new Set(valid.map(({ sourceId }) => sourceId))].filter((id) => id !== null),
    indexText: indexTextOf(fields, valid),
    evidenceIds,
  };
}

/** Only the claims of that view, for readers that take the rest from the stored row. */
export function projectClaims(
  contributions: readonly ContributionRecord[],
  evidence: readonly EvidenceRecord[],
): ProjectedClaim[] {
  const valid = validContributions(contributions);
  return claimsOf(contributions, valid, activeByContribution(evidence));
}

function claimsOf(
  contributions: readonly ContributionRecord[],
  valid: readonly ContributionRecord[],
  evidence: EvidenceByContribution,
) {
  // Needs the full list as well as the valid one. A change of metadata alone makes no claim,
  // though it still gives its values to the fields.
  const rewordedAt = rewordings(contributions, valid);
  return valid.filter((c) => !isMetadataOnly(c)).map((c) => toClaim(c, evidence, rewordedAt(c)));
}

/**
 * The contributions that count, in order of precedence. What records tell of ended views comes last; the
 * user's own words stay in their order, of which the latest holds.
 */
function validContributions(contributions: readonly ContributionRecord[]) {
  const valid = correctedContributions(contributions).filter(isValid);
  // Rank goes before age: a view from a record that has ended stands behind one that still holds,
  // even if it is older.
  return withHolders(valid.toSorted((a, b) => rankOf(a) - rankOf(b) || compareContributions(a, b)));
}

function rankOf(contribution: ContributionRecord): number {
  return contribution.origin !== "user" && hasEnded(contribution) ? 1 : 0;
}

function activeByContribution(evidence: readonly EvidenceRecord[]): EvidenceByContribution {
  const active = evidence.filter(({ status }) => status === "active");
  return Map.groupBy(active, ({ contribId }) => contribId);
}

function isValid({ status }: ContributionRecord): boolean {
  return status === "provisional" || status === "active";
}

/**
 * Oldest first, then by window, where a missing window counts as 0. The sequence number and
 * finally the id settle the rest, so the order doesn't depend on how the rows were read.
 */
function compareContributions(a: ContributionRecord, b: ContributionRecord): number {
  return (
    compareTexts(a.createdAt, b.createdAt) ||
    (a.windowIdx ?? 0) - (b.windowIdx ?? 0) ||
    compareSequence(a, b)
  );
}

/**
 * The contribution that speaks for the memory: the user's latest, else the first. Where the first has
 * no evidence, an inference of the topic graph that has some stands in for it.
 */
function representativeOf(
  valid: readonly ContributionRecord[],
  evidence: EvidenceByContribution,
): ContributionRecord | undefined {
  const ofUser = valid.filter(({ origin }) => origin === "user");
  // The list runs from old to new, so the last match is the latest. An ended view of the user's
  // speaks only when the user has none that holds.
  const latestOfUser = ofUser.findLast((c) => !hasEnded(c)) ?? ofUser.at(-1);
  if (latestOfUser) return latestOfUser;
  const [first] = valid;
  // With no contributions this returns undefined. A first one without evidence is also the last
  // resort below, so the fields are filled even while the memory is a candidate.
  if (!first || hasMatchedEvidence(first, evidence)) return first;
  return valid.find((c) => isGraphInference(c) && hasMatchedEvidence(c, evidence)) ?? first;
}

function fieldsOf(
  valid: readonly ContributionRecord[],
  representative: ContributionRecord | undefined,
  userLockedFields: readonly string[],
  evidenceIds: string[],
): ProjectedFields {
  const fields: ProjectedFields = {
    ...representativeFields(valid, representative, userLockedFields),
    aboutEntityIds: unionOf(valid, "aboutEntityIds"),
    sourceEventIds: unionOf(valid, "sourceEventIds"),
    evidenceIds,
  };
  // These lists and the attributes are set only when they have content, whereas the three lists
  // above are present even when empty.
  const aliases = unionOf(valid, "aliases");
  const sensitiveCategories = unionOf(valid, "sensitiveCategories");
  const participants = unionOf(valid, "participants");
  // Merged key by key: where two contributions have the same key, the one earlier in precedence
  // gives the value.
  const attributes = mergedAttributes(valid);
  // A description by the user isn't joined with others.
  const description = valid.some(setsWording)
    ? fields.description?.trim()
    : joinedDescription(fields.description, valid);
  if (aliases.length > 0) fields.aliases = aliases;
  if (sensitiveCategories.length > 0) fields.sensitiveCategories = sensitiveCategories;
  if (participants.length > 0) fields.participants = participants;
  if (Object.keys(attributes).length > 0) fields.attributes = attributes;
  if (description !== undefined) fields.description = description;
  return fields;
}

/** Why a memory may not be used yet; null when it may. */
function candidateReasonOf(
  valid: readonly ContributionRecord[],
  representative: ContributionRecord | undefined,
  claims: Projection["claims"],
  { assetClass }: ProjectedFields,
): CandidateReason | null {
  // The order of the checks matters. Evidence is asked for before the user's part is looked at, so
  // a user's change of class alone still ends in "no_evidence". After that, any contribution of
  // the user's settles both the assistant's claim and a doubtful identity.
  if (valid.length === 0) return "run_failed";
  if (!claims.some(({ hasMatched }) => hasMatched)) return "no_evidence";
  if (valid.some(({ origin }) => origin === "user")) return null;
  const onlyAssistant = representative?.assertion.assertedBy === "assistant";
  // The class is that of the projected fields, where an opinion filed as knowledge has already
  // become cognition. Such an opinion of the assistant's waits for the user under either setting.
  if (onlyAssistant && !assistantRecallable(assetClass)) return "assistant_unconfirmed";
  const ambiguous = valid.some((c) => c.assertion.attributes?.identityAmbiguous === true);
  return ambiguous ? "ambiguous_identity" : null;
}

/**
 * Takes each contribution's own words and not the projected description, so wording that the user
 * has replaced remains in the text. Name "N" with the description "A" gives "N A".
 */
function indexTextOf(fields: ProjectedFields, valid: readonly ContributionRecord[]): string {
  const texts = [
    fields.name || fields.title,
    ...(fields.aliases ?? []),
    ...valid.map(({ assertion }) => assertion.description || assertion.body),
  ];
  return texts.filter(Boolean).join(" ");
}
