import {
  FAMILY_PREFIX,
  familyRecordOf,
  managementContext,
  ManagementRefusal,
  type FamilyRecord,
  type ManagementInput,
} from "#managing";
import { withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { decisionSnapshot } from "../growth-write.ts";

type FamilyMark = { nodeId: string; isFamily: boolean };

/** Marks a person as the user's family, or as not. */
export function setEntityFamily(
  store: SqliteStoreImpl,
  input: ManagementInput & FamilyMark & { evidenceIds?: string[] | undefined },
): MemoryTxResult<FamilyMark> {
  const { nodeId, isFamily } = input;
  const management = managementContext(input);
  const node = store.graph.getNode(nodeId);
  if (node?.assetClass !== "entity" || node.kind !== "person") {
    throw new ManagementRefusal("家人标记需要人物实体");
  }
  const evidenceIds = [...new Set(input.evidenceIds)];
  if (activeAmong(store, evidenceIds).length < evidenceIds.length) {
    throw new ManagementRefusal("家人依据不可用");
  }
  return withMemoryTx(store, "graph-growth:family", (changes) => {
    const snapshot = decisionSnapshot(management, {
      targets: [nodeId],
      fields: ["family"],
      beforeState: { family: familyRecordOf(store, nodeId) },
      afterState: { isFamily },
    });
    store.privacy.addOperationSnapshot(snapshot);
    const { actor, at } = management;
    const record: FamilyRecord = {
      isFamily,
      evidenceIds,
      snapshotId: snapshot.snapshotId,
      actor,
      at,
    };
    store.settings.set(`${FAMILY_PREFIX}${nodeId}`, record);
    changes.add({ nodeIds: [nodeId] });
    return { nodeId, isFamily };
  });
}

/** Whether an entity is family, with the evidence for it that still holds. */
export function familyOf(store: SqliteStoreImpl, nodeId: string) {
  const record = familyRecordOf(store, nodeId);
  return {
    isFamily: record?.isFamily === true,
    familyEvidenceIds: activeAmong(store, record?.evidenceIds ?? []),
  };
}

function activeAmong(store: SqliteStoreImpl, evidenceIds: string[]): string[] {
  return evidenceIds.filter((id) => store.evidence.get(id)?.status === "active");
}
