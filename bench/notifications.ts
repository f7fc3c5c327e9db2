// What notices of many records add to the event loop.
// Run: npm run bench -- notifications [records]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { deleteMemorySources } from "#managing";
import * as notices from "#memory";
import { observeProcessing } from "#notifications";
import { testCenter } from "#test/notification-center";
import { openTestStore } from "#test/samples/store";
import { generateLibrary } from "./helpers/generate-library.ts";
import { watched } from "./helpers/watched.ts";

/**
 * Reports finished jobs to a notification center, first one job with all the records and then one
 * job for each record, and deletes the records afterwards. The center's counts are printed before
 * and after the deletion.
 */
const total = Number(process.argv[2] ?? 1000);
const folder = mkdtempSync(join(tmpdir(), "bench-notifications-"));
const store = openTestStore(join(folder, "kestrilon.db"));
const sourceIds = generateLibrary(store, total * 100).sourceIds.slice(0, total);
const { center } = testCenter(join(folder, "notifications.db"));
let noticeAt = 0;
// Has to be registered before observeProcessing: listeners run in the order they were added, so
// the center's share of the work falls between this one and the last.
notices.onMemoryChanged(() => (noticeAt = performance.now()));
observeProcessing(center, "default", { store }, notices);
const { libraryId } = store;

function endJob(jobId: string, ids: string[]): void {
  const sources = ids.map((sourceId) => ({
    sourceId,
    title: "A title",
    runId: "",
    waitReason: null,
  }));
  // Each record counts as succeeded, so the counts add up to the total.
  const counts = { total: ids.length, succeeded: ids.length, failed: 0, waiting: 0 };
  notices.emitProcessingFinished({ libraryId, jobId, sources, ...counts });
}

console.log("yardstick: 50 ms each");
await watched(`a job of ${sourceIds.length} records ends`, async () => endJob("all", sourceIds));

// With 1,000 records this makes 1,000 further jobs, after the one that held them all.
for (const id of sourceIds) endJob(id, [id]);
console.log(`${center.counts().total} unread`);
// Measures from the first listener of the deletion to this last one, without the deletion itself.
notices.onMemoryChanged(() =>
  console.log(`deleting them all: ${(performance.now() - noticeAt).toFixed(1)} ms`),
);
deleteMemorySources(store, { sourceIds, mode: "keep_structure" });
console.log(`${center.counts().total} left`);
// Both databases lie in the folder, so they are closed before it is removed.
center.store.close();
store.close();
rmSync(folder, { recursive: true });
