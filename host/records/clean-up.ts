import type { SqliteStoreImpl } from "#store";
import { releaseBlobs } from "./originals.ts";

export type CleanupWarning = "blob_cleanup_pending" | "disk_compaction_pending";

/**
 * After records were deleted: takes their originals and what is left of their words off the disk. The
 * addresses are those that the records had. Tells what failed; the records are gone all the same.
 */
export function cleanUpAfterDeletion(
  store: SqliteStoreImpl,
  uris: Iterable<string | null>,
): CleanupWarning[] {
  const steps: [CleanupWarning, () => unknown][] = [
    ["blob_cleanup_pending", () => releaseBlobs(store, uris)],
    ["disk_compaction_pending", () => store.admin.compactAfterWipe()],
  ];
  return steps.flatMap(([warning, step]) => {
    try {
      step();
      return [];
    } catch (error) {
      console.warn(`[records] ${warning}:`, error);
      return [warning];
    }
  });
}
