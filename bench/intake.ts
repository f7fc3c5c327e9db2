// Whether taking records in slows down while the same 2,000 people come up again and again, and how
// long one record of 3,000 near-equal sentences holds the event loop.
// Run: npm run bench -- intake [records]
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
import { SeededRandom } from "./helpers/random.ts";
import { holdsDuring, watched } from "./helpers/watched.ts";
import { Words } from "./helpers/words.ts";

const CHUNKS = 10;
const PEOPLE_PER_RECORD = 5;
const FILES_PER_UPLOAD = 20;

const records = Number(process.argv[2] ?? 10_000);
const folder = mkdtempSync(join(tmpdir(), "bench-intake-"));
// One record at a time, so that a hold is that of one record.
reloadConfig({
  KESTRILON_BLOB_DIR: join(folder, "blobs"),
  KESTRILON_EXTRACT_GLEANING: "0",
  KESTRILON_INGEST_CONCURRENCY: "1",
});
const store = openTestStore(join(folder, "kestrilon.db"));
const random = new SeededRandom(1);
const words = new Words(random);
const tags = Array.from({ length: 300 }, () => words.chinese(1, "rare"));
console.info = () => {};

/** Each section is one chunk; the first ones are about a person each. */
function recordText(): string {
  return Array.from({ length: CHUNKS }, (_, section) => {
    const about = section < PEOPLE_PER_RECORD ? `${words.person()}说：` : "";
    return `# ${words.chinese(2)}\n\n${about}${words.text(120)}`;
  }).join("\n\n");
}

/** Every person in the text, a claim about two of them, a relation, an event, tags and a word to ask about. */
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
    tags: [random.pickCommon(tags), random.pickCommon(tags)],
    dictionary: [
      {
        term: first.quote.slice(-4),
        entryType: "term",
        referentKind: "concept",
        exampleSpan: first.quote,
      },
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
  const measured = await holdsDuring(async () => {
    while (texts.length > 0) await takeIn(texts.splice(0, FILES_PER_UPLOAD));
  });
  const { total, longest, tooLong } = measured;
  const rate = ((records / 10) * CHUNKS * 1000) / total.clock;
  console.log(
    `up to ${uploaded}: ${rate.toFixed(0)} chunks a second (processor: ${(total.own / 1000).toFixed(1)} s);`,
    `longest hold ${longest.clock.toFixed(0)} ms (processor: ${longest.own.toFixed(0)}), ${tooLong} above 50`,
  );
  return measured;
}

/** Each erasure leaves the full-text index with more levels, so the library begins with some behind it. */
async function takeInAndErase(): Promise<void> {
  await watched("the program's first records", () =>
    takeIn(Array.from({ length: 30 }, recordText)),
  );
  for (const { sourceId } of store.sources.list()) {
    store.admin.deleteSources([sourceId], "cascade");
    store.erasure.begin();
    await store.erasure.settled();
  }
  uploaded = 0;
}

try {
  answerWith(readPeople);
  await takeInAndErase();
  const tenths: Awaited<ReturnType<typeof holdsDuring>>[] = [];
  for (let tenth = 0; tenth < 10; tenth++) tenths.push(await takeInTenth());
  const slowing = (by: "clock" | "own") => (tenths[9]!.total[by] / tenths[0]!.total[by]).toFixed(2);
  const hold = (by: "clock" | "own") =>
    Math.max(...tenths.map(({ longest }) => longest[by])).toFixed(0);
  if (store.runs.countByStatus(["done"]) < records) throw new Error("Some records were not read");
  const { counts } = store.admin.exportManifest();
  console.log(`${records} records, ${counts.source_chunks} chunks, ${counts.graph_nodes} nodes`);
  console.log(
    `the last tenth takes ${slowing("clock")} times as long as the first (processor: ${slowing("own")}; at most 1.5)`,
  );
  console.log(`longest hold ${hold("clock")} ms (processor: ${hold("own")}; at most 50)`);

  answerWith(readWindow);
  const sentences = Array.from({ length: 3000 }, (_, at) => `周会 讨论了第 ${at} 项安排。`);
  await watched("one record of 3,000 near-equal sentences", () => takeIn([sentences.join("\n\n")]));
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
