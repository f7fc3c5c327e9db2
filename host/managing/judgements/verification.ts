import { reproject, withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";
import type { LifecycleStatus, VerificationStatus } from "#vocabulary";
import { findMemory, writeStanding, type Memory } from "../memory.ts";
import { snapshot } from "../snapshot.ts";

/** Records whether the user holds a memory to be right. False when it is gone. */
export function setVerification(
  store: SqliteStoreImpl,
  kind: Memory["kind"],
  memoryId: string,
  status: VerificationStatus,
  reason: string,
): MemoryTxResult<boolean> {
  return withMemoryTx(store, `verify:${memoryId}`, (changes) => {
    const memory = findMemory(store, kind, memoryId);
    if (!memory) return false;
    const { verificationStatus, lifecycleStatus } = memory.row;
    snapshot(store, {
      operation: status === "disputed" ? "dispute" : "confirm",
      requestText: reason,
      targets: [memoryId],
      fields: ["verificationStatus"],
      beforeState: { verificationStatus },
      afterState: { verificationStatus: status },
    });
    writeStanding(store, memory, {
      verificationStatus: status,
      lifecycleStatus: lifecycleAfter(status, lifecycleStatus),
    });
    reproject(store, kind, memoryId, `verify:${status}`, changes);
    return true;
  });
}

/** A dispute ends a memory; taking it back lets the memory be judged by its contributions again. */
function lifecycleAfter(status: VerificationStatus, present: LifecycleStatus): LifecycleStatus {
  if (status === "disputed") return "disputed";
  return present === "disputed" ? "active" : present;
}
