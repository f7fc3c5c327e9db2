import type { NodeRecord, SqliteStoreImpl } from "#store";
import { project } from "../projection/project.ts";
import type { Reprojection, WrittenRow } from "./reprojection.ts";
import { sharedColumns } from "./shared-columns.ts";

/** Null when the node is gone and nothing speaks for it any more. */
export function writeNodeRow(
  store: SqliteStoreImpl,
  reprojection: Reprojection,
): WrittenRow | null {
  const nodeId = reprojection.memoryId;
  const existing = store.graph.getNode(nodeId);
  const projection = project({ ...reprojection, existing });
  if (!existing && projection.candidateReason === "run_failed") return null;

  const { fields, indexText } = projection;
  const row: NodeRecord = {
    ...sharedColumns(reprojection, projection, existing),
    nodeId,
    assetClass: fields.assetClass ?? existing?.assetClass ?? "knowledge",
    kind: fields.kind ?? existing?.kind ?? "claim",
    name: fields.name ?? existing?.name ?? "",
    description: fields.description ?? "",
    anchorId: fields.anchorId ?? existing?.anchorId ?? null,
    aliases: fields.aliases ?? [],
    aboutEntityIds: fields.aboutEntityIds,
    sourceEventIds: fields.sourceEventIds,
    knowledgeState: fields.knowledgeState ?? null,
    resolutionState: fields.resolutionState ?? null,
    domain: fields.domain ?? fields.scope?.domain ?? existing?.domain ?? "",
    searchText: indexText,
    callState: existing?.callState ?? "standard",
    supersededBy: existing?.supersededBy ?? null,
    contactCount: existing?.contactCount ?? 0,
    usefulCount: existing?.usefulCount ?? 0,
    firstContact: existing?.firstContact ?? null,
    lastContact: existing?.lastContact ?? null,
    resolvedBy: existing?.resolvedBy ?? null,
    voiceprintRef: existing?.voiceprintRef ?? null,
  };
  store.graph.writeNode(row, indexText);
  store.embeddings.removeFor("node", nodeId);
  return { row, projection };
}
