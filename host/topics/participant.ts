import { buildNodeHit, type HitContext } from "#access";
import type { ClaimView } from "#memory-tools";
import { fingerprintOf, type NodeRecord } from "#store";
import { normalizeScope } from "#vocabulary";

/** A claim as far as the topics depend on it. */
export type ParticipantClaim = Pick<
  ClaimView,
  | "contribId"
  | "description"
  | "stance"
  | "assertedBy"
  | "assertedName"
  | "attributionBasis"
  | "sourceId"
  | "sourceTitle"
  | "occurredAt"
  | "evidenceLevel"
  | "evidenceIds"
>;

/** A node that topics may be made from. */
export type Participant = Pick<
  NodeRecord,
  "nodeId" | "revision" | "name" | "assetClass" | "kind" | "domain" | "scope" | "aliases"
> & {
  claims: ParticipantClaim[];
  /** Changes with everything above, and with nothing that the topics themselves add. */
  fingerprint: string;
};

/** The node as the reader sees it; null when it may not. */
export function participantOf(context: HitContext, node: NodeRecord): Participant | null {
  const admission = buildNodeHit(context, node);
  if (!admission.allowed) return null;
  const { nodeId, revision, name, assetClass, kind, domain, aliases } = node;
  const body = {
    nodeId,
    revision,
    name,
    assetClass,
    kind,
    domain,
    scope: normalizeScope(node.scope) ?? { level: "task" as const },
    aliases: aliases.toSorted(),
    claims: admission.hit.claims.map(toParticipantClaim),
  };
  return { ...body, aliases, fingerprint: fingerprintOf(body) };
}

function toParticipantClaim(claim: ClaimView): ParticipantClaim {
  const { contribId, description, stance, assertedBy, assertedName, attributionBasis } = claim;
  const { sourceId, sourceTitle, occurredAt, evidenceLevel, evidenceIds } = claim;
  return {
    contribId,
    description,
    stance,
    assertedBy,
    assertedName,
    attributionBasis,
    sourceId,
    sourceTitle,
    occurredAt,
    evidenceLevel,
    evidenceIds: evidenceIds.toSorted(),
  };
}
