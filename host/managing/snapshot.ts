import { newId, nowIso, type OperationSnapshot, type SqliteStoreImpl } from "#store";
import { managementContext, type ManagementInput } from "./management.ts";

export type SnapshotFields = Pick<
  OperationSnapshot,
  "operation" | "requestText" | "targets" | "fields" | "beforeState" | "afterState"
> & {
  /** Who acts, when no management input tells: the user, when absent. */
  actor?: OperationSnapshot["actor"];
  threadId?: string | null | undefined;
  messageId?: string | null | undefined;
  management?: ManagementInput;
};

/** Records an operation: what was asked, by whom, and what changed. Returns the record's id. */
export function snapshot(store: SqliteStoreImpl, fields: SnapshotFields): string {
  const { management, actor = "user", threadId = null, messageId = null, ...operation } = fields;
  const snapshotId = newId("opsnap");
  const recorded = { ...operation, snapshotId, status: "applied" } as const;
  if (!management) {
    const createdAt = nowIso();
    store.privacy.addOperationSnapshot({ ...recorded, actor, threadId, messageId, createdAt });
    return snapshotId;
  }
  const { at, basis: _basis, ...recordedManagement } = managementContext(management);
  const { intentProof } = recordedManagement;
  store.privacy.addOperationSnapshot({
    ...recorded,
    actor: recordedManagement.actor,
    afterState: { ...operation.afterState, management: recordedManagement },
    threadId: intentProof?.sessionId ?? threadId,
    messageId: intentProof?.messageId ?? messageId,
    createdAt: at,
  });
  return snapshotId;
}
