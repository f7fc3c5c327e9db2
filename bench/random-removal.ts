// Takes libraries through random readings, corrections, merges, redactions and deletions, and tells
// which removed words are still in their files.
// Run: npm run bench -- random-removal [first seed] [actions] [seeds]
import { removeAtRandom } from "../test/random-removal.ts";

console.info = () => {}; // Every reading logs its steps.
const [first = 1, actions = 2000, seeds = 1] = process.argv.slice(2).map(Number);
for (let seed = first; seed < first + seeds; seed++) {
  const found = await removeAtRandom(seed, actions);
  console.log(`seed ${seed}, ${actions} actions:`, JSON.stringify(found));
  if (found.left.length + found.stale.length > 0 || found.integrity !== "ok") process.exitCode = 1;
}
