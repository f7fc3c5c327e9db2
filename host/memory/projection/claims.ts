import type { Assertion, ContributionRecord, EvidenceRecord } from "#store";
import { isBehaviorContribution, isGraphInference } from "./audits.ts";
import type { ProjectedClaim } from "./projection.ts";
import { hasEnded } from "./standing.ts";

/** Active evidence by the contribution that it supports. */
export type EvidenceByContribution = ReadonlyMap<string, readonly EvidenceRecord[]>;

/** Whether a contribution has matched evidence of a kind that can support it. */
export function hasMatchedEvidence(
  contribution: ContributionRecord,
  evidence: EvidenceByContribution,
): boolean {
  if (isMetadataOnly(contribution)) return false;
  const found = (evidence.get(contribution.contribId) ?? []).filter(
    ({ matchStatus }) => matchStatus === "matched",
  );
  return found.some(({ kind }) => {
    if (kind === "quote") return true;
    if (kind === "ui_action") return contribution.origin === "user";
    return isGraphInference(contribution) || isBehaviorContribution(contribution);
  });
}

/** A change of class, kind or names that says nothing about the content. */
export function isMetadataOnly({ assertion }: ContributionRecord): boolean {
  return assertion.attributes?.metadataOnly === true;
}

/** What a contribution says in words. */
export function statementOf({ description, body, name, title }: Assertion): string {
  return [description, body, name, title].find((text) => text?.trim())?.trim() ?? "";
}

/** `rewordedAt`: when the user put other words in the place of these. */
export function toClaim(
  contribution: ContributionRecord,
  evidence: EvidenceByContribution,
  rewordedAt: string | null = null,
): ProjectedClaim {
  const { memoryKind, contribId, origin, sourceId, runId, status, createdAt, assertion } =
    contribution;
  const { attributes = {} } = assertion;
  const [isEvent, isGivenUp] = [memoryKind === "event", hasEnded(contribution)];
  const attributionAudit =
    attributes.attributionAudit ?? attributes.behavior ?? attributes.classification;
  return {
    contribId,
    assetClass: assertion.assetClass,
    kind: assertion.kind,
    origin,
    sourceId,
    runId,
    occurredAt: assertion.occurredAt ?? null,
    assertedBy: assertion.assertedBy ?? "unknown",
    assertedName: assertion.assertedName ?? null,
    assertedEntityId: assertion.assertedEntityId ?? null,
    attributionBasis: assertion.attributionBasis ?? "unknown",
    stance: assertion.stance ?? "quoted",
    evidenceLevel: assertion.evidenceLevel ?? "ambiguous",
    provisional: status === "provisional",
    description: statementOf(assertion),
    evidenceIds: (evidence.get(contribId) ?? []).map(({ evidenceId }) => evidenceId),
    hasMatched: hasMatchedEvidence(contribution, evidence),
    createdAt,
    validFrom: assertion.validFrom ?? null,
    // A fact that was an event before still knows when that was over, and holds all the same.
    validTo: isEvent || isGivenUp ? (assertion.validTo ?? null) : rewordedAt,
    isOutdated: rewordedAt !== null || isGivenUp,
    ...(attributionAudit != null && { attributionAudit }),
  };
}
