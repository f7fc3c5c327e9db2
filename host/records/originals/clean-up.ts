import type { SqliteStoreImpl } from "#store";
import { releaseBlobs } from "./originals.ts";

export type CleanupWarning = "blob_cleanup_pending" | "disk_compaction_pending";

/**
 * After records were deleted: takes their originals off the disk, and in the background what is left of
 * their words. The addresses are those that the records had. Tells what failed; the records are gone all
 * the same.
 */
export function cleanUpAfterDeletion(
  store: SqliteStoreImpl,
  uris: Iterable<string | null>,
): CleanupWarning[] {
  const warnings: CleanupWarning[] = [];
  try {
    releaseBlobs(store, uris);
  } catch (error) {
    console.warn("[records] blob_cleanup_pending:", error);
    warnings.push("blob_cleanup_pending");
  }
  if (!store.erasure.begin()) warnings.push("disk_compaction_pending");
  return warnings;
}
