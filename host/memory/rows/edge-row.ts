import { deriveRelationId, type EdgeRecord, type SqliteStoreImpl } from "#store";
import type { EdgeStatus, LifecycleStatus } from "#vocabulary";
import { tighterPolicy } from "../call-policy.ts";
import { project } from "../projection/project.ts";
import { referenceDecisionFor } from "../reference-decision.ts";
import { DEFAULT_SCOPE, type Reprojection, type WrittenRow } from "./reprojection.ts";

/** Null when nothing says which nodes the edge joins, or how. */
export function writeEdgeRow(
  store: SqliteStoreImpl,
  reprojection: Reprojection,
): WrittenRow | null {
  const edgeId = reprojection.memoryId;
  const existing = store.graph.getEdge(edgeId);
  const projectFrom = (status: EdgeStatus | undefined) =>
    project({ ...reprojection, existing: status ? standingOf(status) : null });
  let projection = projectFrom(existing?.status);

  const { fields } = projection;
  const fromNodeId = fields.fromNodeId ?? existing?.fromNodeId;
  const toNodeId = fields.toNodeId ?? existing?.toNodeId;
  const relation = fields.relation ?? existing?.relation;
  if (!fromNodeId || !toNodeId || !relation) return null;
  const scope = fields.scope ?? existing?.scope ?? DEFAULT_SCOPE;
  const ends = { fromNodeId, toNodeId, relation, scope };

  const decision = referenceDecisionFor(store, ends, reprojection.contributions);
  // A reference that the user restored is judged by its contributions again, not by its expiry.
  if (decision?.removed === false && existing?.status === "expired") {
    projection = projectFrom("active");
  }
  const row: EdgeRecord = {
    ...ends,
    edgeId,
    relationId: existing?.relationId ?? deriveRelationId(fromNodeId, toNodeId, relation, scope),
    version: (existing?.version ?? 0) + 1,
    supersedes: existing?.supersedes ?? null,
    status: decision?.removed ? "expired" : edgeStatusOf(projection.lifecycleStatus),
    candidateReason: projection.candidateReason,
    provisional: projection.provisional,
    revision: reprojection.revision,
    currentVersionId: reprojection.versionId,
    validFrom: fields.validFrom ?? null,
    validTo: fields.validTo ?? null,
    weight: fields.weight ?? null,
    evidenceLevel: fields.evidenceLevel ?? null,
    callPolicy: tighterPolicy(existing?.callPolicy, decision?.callPolicy ?? "normal"),
    createdAt: existing?.createdAt ?? reprojection.now,
    updatedAt: reprojection.now,
  };
  store.graph.writeEdge(row);
  return { row, projection };
}

/** An edge's status in the form in which projection takes an existing row. */
function standingOf(status: EdgeStatus) {
  return {
    lifecycleStatus: status satisfies LifecycleStatus,
    verificationStatus: "unverified" as const,
    userLockedFields: [],
  };
}

function edgeStatusOf(lifecycle: LifecycleStatus): EdgeStatus {
  return lifecycle === "disputed" ? "expired" : lifecycle;
}
