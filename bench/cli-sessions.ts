// Scans generated session files, mostly tool output, beside only reading them.
// Run: npm run bench -- cli-sessions [files] [megabytes together]
import { appendFileSync, createReadStream } from "node:fs";
import { join } from "node:path";
import { finished } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { cliSessionRoutes } from "#api";
import { defaultCliRoots } from "#records";
import { claudeLine, jsonl, writeLines } from "#test/samples/cli-sessions";
import { serveLibrary } from "#test/served-library";
import { watched } from "./helpers/watched.ts";

/**
 * Builds a home folder of session files, reads them once plainly as a yardstick, then lets the
 * served library scan them and import the largest. The scan runs in the background: its first
 * answer carries an id, which is polled until the stage is "done", and the memory of the process
 * is sampled between the polls.
 */
const [files = 2000, megabytes = 2000] = process.argv.slice(2).map(Number);
await using library = await serveLibrary();
const home = join(library.folder, "home");

const step = jsonl([
  claudeLine(1, "user", "Please look at the next file.", { cwd: "/tea" }),
  claudeLine(2, "assistant", "I will read it and tell you what it holds. ".repeat(10)),
  claudeLine(3, "user", [{ type: "tool_result", content: 'const tea = "green";\n'.repeat(4000) }]),
]);
/** The first file takes 15 % of all. */
const paths = Array.from({ length: files }, (_, index) => {
  const path = writeLines(home, `.claude/projects/p${index % 40}/${index}.jsonl`, []);
  // With the defaults the first file gets 300 MB and each of the other 1999 about 0.85 MB.
  const bytes = megabytes * 1e6 * (index === 0 ? 0.15 : 0.85 / (files - 1));
  // Starting at half a step rounds to the nearest whole number of steps: a goal of 2.6 steps
  // appends three, one of 2.4 appends two.
  for (let size = step.length / 2; size < bytes; size += step.length) appendFileSync(path, step);
  return path;
});

await watched("only reading the files", async () => {
  // `resume` discards the data; without a consumer the stream would never finish.
  for (const path of paths) await finished(createReadStream(path).resume());
});
const before = process.memoryUsage.rss();
let highest = before;
await watched(`scanning ${files} files of ${megabytes} MB`, async () => {
  let { body } = await library.ask(cliSessionRoutes.scan, {
    body: { roots: defaultCliRoots(home) },
  });
  while (body.stage !== "done") {
    await wait(400);
    highest = Math.max(highest, process.memoryUsage.rss());
    ({ body } = await library.ask(cliSessionRoutes.scanProgress, {
      params: { scanId: body.scanId },
    }));
  }
});
console.log(`the process grew by ${((highest - before) / 1e6).toFixed(0)} MB (the aim: below 200)`);
await watched("importing the largest", () =>
  library.ask(cliSessionRoutes.import, {
    body: { items: [{ kind: "claude-code", path: paths[0]! }] },
  }),
);
