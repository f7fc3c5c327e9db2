// The program of `kill-loop.ts`: takes files in and reads them until nothing is left, if it lives that long.
// Arguments: the folder of the library, the number of batches, the files in each, a call's milliseconds.
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { reloadConfig } from "#configuration";
import { commitDocs, hasActiveJobs, recoverInterruptedRuns, stageFiles } from "#intake";
import { openTestStore } from "./samples/store.ts";
import { recordFiles } from "./kill-loop.ts";
import { readWindow } from "./reading-model.ts";
import { scriptedEngine, useEngine } from "./scripted-engine.ts";

const [folder = "", batches, filesPerBatch, callTime] = process.argv.slice(2);
const USER = "local";

reloadConfig({
  KESTRILON_BLOB_DIR: join(folder, "blobs"),
  KESTRILON_EXTRACT_GLEANING: "0",
  KESTRILON_EXTRACT_WINDOW_CHARS: "100",
});
const store = openTestStore(join(folder, "library.sqlite"));
useEngine(
  scriptedEngine(async (text) => {
    await setTimeout(Number(callTime));
    return readWindow(text);
  }),
);
console.log("open");

await recoverInterruptedRuns(store, USER);
for (let batch = 0; batch < Number(batches); batch++) {
  // Whoever got no answer uploads again.
  const answer = join(folder, `answer-${batch}`);
  if (existsSync(answer)) continue;
  const staging = await stageFiles(store, recordFiles(batch, Number(filesPerBatch)));
  await commitDocs(store, USER, staging.docs, 0, { ingestVia: "upload" });
  staging.release(store);
  writeFileSync(answer, "");
}
while (hasActiveJobs()) await setTimeout(5);
store.close();
