// Whether taking records in slows down while the same 2,000 people come up again and again, and how
// long one record of 3,000 near-equal sentences holds the event loop: node bench/intake.ts [records]
import { mkdtempSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate, setTimeout } from "node:timers/promises";
import { reloadConfig } from "#configuration";
import { commitDocs, hasActiveJobs, stageFiles } from "#intake";
import { readWindow } from "#test/reading-model";
import { openTestStore } from "#test/samples/store";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { SeededRandom } from "./random.ts";
import { LoopWatch, watched } from "./watched.ts";
import { Words } from "./words.ts";

const CHUNKS = 10;
const PEOPLE_PER_RECORD = 5;
const FILES_PER_UPLOAD = 20;
const LIMIT_MS = 50;

const records = Number(process.argv[2] ?? 10_000);
const folder = mkdtempSync(join(tmpdir(), "bench-intake-"));
// One record at a time, so that a hold is that of one record.
reloadConfig({
  KESTRILON_BLOB_DIR: join(folder, "blobs"),
  KESTRILON_EXTRACT_GLEANING: "0",
  KESTRILON_INGEST_CONCURRENCY: "1",
});
const store = openTestStore(join(folder, "kestrilon.db"));
const words = new Words(new SeededRandom(1));
console.info = () => {};

/** Each section is one chunk; the first ones are about a person each. */
function recordText(): string {
  return Array.from({ length: CHUNKS }, (_, section) => {
    const about = section < PEOPLE_PER_RECORD ? `${words.person()}说：` : "";
    return `# ${words.chinese(2)}\n\n${about}${words.text(120)}`;
  }).join("\n\n");
}

/** Every person in the text, a claim about two of them, a relation and an event. */
function readPeople(text: string): object {
  const said = Array.from(text.matchAll(/^(.{3})说：.{30}/gm), ([quote, name], at) => {
    return { id: `p${at}`, name, quote, evidence: [{ quote }], evidenceLevel: "direct" };
  });
  const [first, second] = said;
  if (!first || !second) return { summary: "一份摘要。" };
  const { evidence } = first;
  return {
    skill: "knowledge-extract",
    summary: first.quote,
    assets: [
      ...said.map(({ quote, ...person }) => {
        return { ...person, assetClass: "entity", kind: "person", description: quote };
      }),
      ...[first, second].map(({ id, quote, ...claim }) => {
        const kind = { assetClass: "knowledge", kind: "claim" };
        return { ...claim, ...kind, id: `c${id}`, name: quote, aboutRefs: [id] };
      }),
    ],
    edges: [{ relation: "related_to", from: first.id, to: second.id, evidence }],
    memory_events: [{ eventType: "event", title: first.quote, occurredAt: "2026-03-01", evidence }],
  };
}

/** The model answers in a later turn of the event loop, as one behind a network does. */
function answerWith(read: (text: string) => object): void {
  useEngine(scriptedEngine((text) => setImmediate(text.startsWith("【本批") ? {} : read(text))));
}

let uploaded = 0;
async function takeIn(texts: string[]): Promise<void> {
  const files = [];
  for (const text of texts) {
    const name = `${++uploaded}.md`;
    files.push({ name, mime: "", path: join(folder, name) });
    await writeFile(join(folder, name), text);
  }
  const staging = await stageFiles(store, files);
  await commitDocs(store, "local", staging.docs, 0, { ingestVia: "upload" });
  staging.release(store);
  while (hasActiveJobs()) await setTimeout(2);
}

async function takeInTenth() {
  const texts = Array.from({ length: records / 10 }, recordText);
  const watch = new LoopWatch(LIMIT_MS);
  while (texts.length > 0) await takeIn(texts.splice(0, FILES_PER_UPLOAD));
  const { time, work, longest, longestWork, holdsAbove } = watch.end();
  const rate = ((records / 10) * CHUNKS * 1000) / time;
  console.log(
    `up to ${uploaded}: ${rate.toFixed(0)} chunks a second, ${(work / 1000).toFixed(1)} s of work;`,
    `held ${longest.toFixed(0)} ms (${longestWork.toFixed(0)} of work), ${holdsAbove} times above ${LIMIT_MS}`,
  );
  return { time, work, longest, longestWork };
}

try {
  answerWith(readPeople);
  const tenths = [];
  for (let tenth = 0; tenth < 10; tenth++) tenths.push(await takeInTenth());
  const [first, last] = [tenths[0]!, tenths.at(-1)!];
  const longest = Math.max(...tenths.map((tenth) => tenth.longest));
  const longestWork = Math.max(...tenths.map((tenth) => tenth.longestWork));
  const { counts } = store.admin.exportManifest();
  console.log(
    `${store.runs.countByStatus(["done"])} records read, ${counts.source_chunks} chunks, ${counts.graph_nodes} nodes`,
  );
  console.log(
    `the last tenth takes ${(last.time / first.time).toFixed(2)} times as long as the first,`,
    `${(last.work / first.work).toFixed(2)} by processor time (at most 1.5)`,
  );
  console.log(
    `longest hold ${longest.toFixed(0)} ms, ${longestWork.toFixed(0)} by processor time (at most ${LIMIT_MS})`,
  );

  answerWith(readWindow);
  const sentences = Array.from({ length: 3000 }, (_, at) => `周会 讨论了第 ${at} 项安排。`);
  await watched("one record of 3,000 near-equal sentences", () => takeIn([sentences.join("\n\n")]));
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
