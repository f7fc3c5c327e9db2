import type { MemoryEventRecord, NodeRecord } from "#store";
import type { Projection } from "../projection/projection.ts";
import { DEFAULT_SCOPE, type Reprojection } from "./reprojection.ts";

/** The columns that nodes and events have in common. What the user or a policy decided stays as it is. */
export function sharedColumns(
  { revision, versionId, now }: Reprojection,
  { fields, ...projection }: Projection,
  existing: NodeRecord | MemoryEventRecord | null,
) {
  return {
    assertedBy: fields.assertedBy ?? "unknown",
    assertedName: fields.assertedName ?? null,
    assertedEntityId: fields.assertedEntityId ?? null,
    attributionBasis: fields.attributionBasis ?? "unknown",
    stance: fields.stance ?? "quoted",
    evidenceLevel: fields.evidenceLevel ?? "ambiguous",
    verificationStatus: projection.verificationStatus,
    lifecycleStatus: projection.lifecycleStatus,
    candidateReason: projection.candidateReason,
    userLockedFields: projection.userLockedFields,
    provisional: projection.provisional,
    revision,
    currentVersionId: versionId,
    callPolicy: existing?.callPolicy ?? "normal",
    sensitiveCategories: fields.sensitiveCategories ?? existing?.sensitiveCategories ?? [],
    visibility: existing?.visibility ?? "synced",
    scope: fields.scope ?? existing?.scope ?? DEFAULT_SCOPE,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  } satisfies Partial<NodeRecord & MemoryEventRecord>;
}
