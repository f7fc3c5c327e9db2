import { z } from "zod";
import type { ContributionRecord } from "#store";

// The system itself adds contributions to the graph. Each must carry a complete audit: what it was
// concluded from, and by which rules. An inference without one is ignored.

export const GROWTH_RULES_VERSION = "graph-growth-v1";
export const DISCOVERY_RULES_VERSION = "graph-discovery-v9.11";
export const BEHAVIOR_RULES_VERSION = "cognition-behavior-proposal-v1";

const id = z.string().min(1);
const ids = z.array(id);
const someIds = ids.min(1);
const words = z.string().regex(/\S/);

const graphLink = z.object({
  runId: z.string(),
  phase: z.string(),
  inputFingerprint: z.string(),
});

const graphGrowth = z.object({
  kind: z.enum(["hierarchy", "membership"]),
  operationId: id,
  rulesVersion: z.literal(GROWTH_RULES_VERSION),
  createdAt: z.string(),
  inputRefs: z.intersection(
    z.object({ contribIds: z.array(z.string()).min(1), evidenceIds: z.array(z.string()).min(1) }),
    z.union([z.object({ nodeIds: someIds }), z.object({ nodeIds: ids, eventIds: someIds })]),
  ),
});

const graphDiscovery = z.object({
  rulesVersion: z.literal(DISCOVERY_RULES_VERSION),
  discoveryId: words,
  sessionId: words,
  runId: words,
  messageId: words,
  answerQuote: words,
  confidence: z.number().min(0.7).max(1),
  inputRefs: z.object({ nodeIds: z.array(z.string()).length(2) }),
  fromEvidenceIds: someIds,
  toEvidenceIds: someIds,
});

const behavior = z.object({
  rulesVersion: z.literal(BEHAVIOR_RULES_VERSION),
  calibrated: z.literal(false),
  operationId: id,
  inputRefs: z.object({ nodeIds: someIds, evidenceIds: someIds, signalIds: ids.min(3) }),
});

type Audited = Pick<ContributionRecord, "origin" | "assertion">;

function audit<Audit>(
  { origin, assertion }: Audited,
  name: string,
  schema: z.ZodType<Audit>,
): Audit | undefined {
  return origin === "system" ? schema.safeParse(assertion.attributes?.[name]).data : undefined;
}

/** A link that the topic graph made by itself. */
export function isGraphLinkContribution(contribution: Audited): boolean {
  return audit(contribution, "graphLink", graphLink) !== undefined;
}

/** A topic, or a membership in one. */
export function isGraphGrowthContribution(contribution: Audited): boolean {
  return audit(contribution, "graphGrowth", graphGrowth) !== undefined;
}

/** A relation that an agent found while it answered, between exactly the two nodes that it names. */
export function isGraphDiscoveryContribution(contribution: Audited): boolean {
  const { relation, fromNodeId, toNodeId } = contribution.assertion;
  const nodeIds = audit(contribution, "graphDiscovery", graphDiscovery)?.inputRefs.nodeIds;
  return (
    relation === "related_to" &&
    fromNodeId !== toNodeId &&
    [fromNodeId, toNodeId].every((nodeId) => nodeId && nodeIds?.includes(nodeId))
  );
}

/** Any contribution that the topic graph concluded. */
export function isGraphInference(contribution: Audited): boolean {
  return (
    isGraphLinkContribution(contribution) ||
    isGraphGrowthContribution(contribution) ||
    isGraphDiscoveryContribution(contribution)
  );
}

/** An opinion of the user's, concluded from what the user did several times. */
export function isBehaviorContribution(contribution: Audited): boolean {
  return (
    contribution.assertion.attributionBasis === "behavior_inferred" &&
    audit(contribution, "behavior", behavior) !== undefined
  );
}
