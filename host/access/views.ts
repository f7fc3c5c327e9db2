import type { ProjectedClaim } from "#memory";
import type { ClaimView, EvidenceView } from "#memory-tools";
import type { EvidenceRecord, SourceRecord } from "#store";
import { opinionStateOf } from "#vocabulary";
import { isObject } from "#text";
import { sourceTitleOf } from "./sensitive.ts";

type Sources = ReadonlyMap<string, SourceRecord>;

export function evidenceView(evidence: EvidenceRecord, sources: Sources): EvidenceView {
  const { evidenceId, kind, sourceId, contentVersion, chunkId, span, quote } = evidence;
  const { matchStatus, speakerRole, snapshotId } = evidence;
  return {
    evidenceId,
    sourceDeleted: quote?.includes("source_deleted") ?? false,
    kind,
    sourceId,
    sourceTitle: sourceTitleOf(sources.get(sourceId ?? "")),
    contentVersion,
    chunkId,
    span,
    quote,
    matchStatus,
    speakerRole,
    snapshotId,
  };
}

export function claimView(claim: ProjectedClaim, sources: Sources): ClaimView {
  const { contribId, origin, sourceId, occurredAt, provisional, description } = claim;
  const { assertedBy, assertedName, assertedEntityId, attributionBasis } = claim;
  const { stance, evidenceLevel, evidenceIds, validFrom, validTo, attributionAudit } = claim;
  return {
    contribId,
    origin,
    sourceId,
    sourceTitle: sourceTitleOf(sources.get(sourceId ?? "")),
    occurredAt,
    assertedBy,
    assertedName,
    assertedEntityId,
    attributionBasis,
    opinionState: opinionStateOf(claim),
    stance,
    evidenceLevel,
    provisional,
    description,
    evidenceIds,
    validFrom,
    validTo,
    ...(isObject(attributionAudit) && { attributionAudit }),
  };
}
