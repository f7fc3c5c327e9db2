// Takes a thousand records in while the program is killed again and again, and counts what was lost.
// Run: npm run bench -- kills [kills] [files in each batch]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { faultsIn, killLoop } from "#test/kill-loop";
import { SeededRandom } from "./helpers/random.ts";

const [kills = 30, filesPerBatch = 25] = process.argv.slice(2).map(Number);
const random = new SeededRandom(1);
const folder = mkdtempSync(join(tmpdir(), "kestrilon-kills-"));
const loop = { folder, kills, filesPerBatch, callTime: 5, lifetime: () => random.below(2000) };

const start = performance.now();
await killLoop(loop);
const faults = faultsIn(loop);
console.log({
  kills,
  files: (kills + 1) * filesPerBatch,
  seconds: (performance.now() - start) / 1000,
});
console.log(faults.length === 0 ? "nothing lost, nothing doubled" : faults);
rmSync(folder, { recursive: true });
