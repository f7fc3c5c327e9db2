// How search by meaning does in a large library, while a model as heavy as the real one is reading new
// records.
// Run: npm run bench -- semantic [passages] [library file, generated when it is missing]
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { withMemoryTx } from "#memory";
import { MEMORY_TOOLS } from "#memory-tools";
import {
  createLocalEmbedder,
  EMBEDDING_MODEL_REVISION,
  searchSemanticRecall,
  startSemanticRetrieval,
} from "#recall";
import type { SqliteStoreImpl } from "#store";
import { openTestStore } from "#test/samples/store";
import { addRecord, findLibrary, generateLibrary } from "./helpers/generate-library.ts";
import { putHeavyModel } from "./helpers/heavy-model.ts";
import { meanings } from "./helpers/meanings.ts";
import { watched } from "./helpers/watched.ts";

const passages = Number(process.argv[2] ?? 100_000);
const folder = mkdtempSync(join(tmpdir(), "bench-semantic-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
const isNew = !existsSync(path);
const files = putHeavyModel(folder);

const meaningOf = meanings();

const read: string[] = [];
/** Without the model itself only the work around it is measured. */
function encoderOf(isHeavy: boolean) {
  return (signal: AbortSignal) => {
    const model = createLocalEmbedder({ cacheDir: folder, files, allowDownload: false, signal });
    return {
      warm: () => (isHeavy ? model.warm() : Promise.resolve()),
      isAtHand: model.isAtHand,
      close: model.close,
      async embedPassages(texts: readonly string[], how?: { urgent?: boolean }) {
        if (isHeavy) await model.embedPassages(texts, how);
        if (!how?.urgent) read.push(...texts);
        return texts.map(() => [meaningOf()]);
      },
    };
  };
}

/** Runs a piece of work and prints for how long it kept the event loop from anything else. */
async function measure(name: string, work: () => Promise<unknown>): Promise<void> {
  const note = await watched(name, work);
  if (note) console.log("  ", note);
}

/** Without what is mapped from the library's file, which the system takes back when it needs to. */
function memory(name: string): void {
  const own = /^RssAnon:\s+(\d+)/m.exec(readFileSync("/proc/self/status", "utf8"))?.[1];
  console.log(`memory ${name}: ${(Number(own) / 1024).toFixed(0)} MB`);
}

function newRecord(store: SqliteStoreImpl, chunks: number): void {
  withMemoryTx(store, "bench", (changes) => {
    const [nodes, events] = [library.nodeIds.length, library.eventIds.length];
    addRecord(store, library, chunks);
    changes.add({
      sourceIds: library.sourceIds.slice(-1),
      nodeIds: library.nodeIds.slice(nodes),
      eventIds: library.eventIds.slice(events),
    });
  });
}

async function search(store: SqliteStoreImpl): Promise<{ time: number; found: number }> {
  const request = MEMORY_TOOLS.recall.input.parse({ query: library.words.chinese(4) });
  const start = performance.now();
  const environment = { store, sessionId: null, allowSoftOnly: false };
  const { searched, candidates } = await searchSemanticRecall(environment, request);
  return { time: performance.now() - start, found: searched ? candidates.length : -1 };
}

/** Runs apart, since the native runtime must never be loaded here. */
function bareRuntime(tokens: number, runs: number): number {
  const script = `
    import { InferenceSession, Tensor } from "onnxruntime-node";
    const options = { intraOpNumThreads: 1, extra: { session: { x64quantprecision: "1" } } };
    const session = await InferenceSession.create(process.argv[1], options);
    const input_ids = new Tensor("int64", new BigInt64Array(${tokens}).fill(99n), [1, ${tokens}]);
    const start = performance.now();
    for (let run = 0; run < ${runs}; run++) await session.run({ input_ids });
    console.log(String(performance.now() - start));`;
  const model = join(folder, EMBEDDING_MODEL_REVISION, "model.onnx");
  const words = ["--input-type=module", "-e", script, model];
  return Number(execFileSync(process.execPath, words, { env: { ORT_DISABLE_TELEMETRY: "1" } }));
}

async function measureModel(): Promise<void> {
  const model = createLocalEmbedder({ cacheDir: folder, files, allowDownload: false });
  // With the space before it and the two tokens around it, it has 103 tokens.
  const passage = "窑".repeat(100);
  await measure("a cold start to the first vector", async () => {
    await model.embed([passage]);
  });
  const start = performance.now();
  for (let n = 0; n < 25; n++) await model.embedPassages([passage, passage, passage, passage]);
  const rates = [performance.now() - start, bareRuntime(103, 100)].map((ms) =>
    (100_000 / ms).toFixed(1),
  );
  console.log(`passages a second: ${rates[0]}, in a bare loop over the runtime: ${rates[1]}`);
  await model.close();
}

await measureModel();

// Of 13 passages 10 are chunks.
let store = openTestStore(path);
const library = isNew
  ? generateLibrary(store, Math.round((passages * 10) / 13))
  : findLibrary(store);
await measure("index everything, without the model", async () => {
  await startSemanticRetrieval(store, { createEncoder: encoderOf(false) }).rebuild();
  return `${read.length} passages read`;
});
store.close();

store = openTestStore(path);
memory("of a library that was just opened");
const index = startSemanticRetrieval(store, { createEncoder: encoderOf(true) });
await measure("start again", () => index.rebuild());
await measure("load model and vectors", () => index.warm());
memory("with model and vectors");

read.length = 0;
newRecord(store, 10);
await measure("a new record of 10 chunks", async () => {
  await index.rebuild();
  return `${read.length} passages read`;
});

newRecord(store, 300);
const indexing = index.rebuild();
const searches: Awaited<ReturnType<typeof search>>[] = [];
await measure("40 searches while a long record is indexed", async () => {
  while (searches.length < 40) {
    searches.push(await search(store));
    await wait(50);
  }
  const times = searches.map(({ time }) => time).toSorted((a, b) => a - b);
  const unanswered = searches.filter(({ found }) => found < 0).length;
  return `each ${times[20]!.toFixed(0)} ms, at most ${times.at(-1)!.toFixed(0)} ms; ${unanswered} unanswered; status ${index.status}`;
});
await indexing;
memory("after indexing");
await wait(61_000);
memory("after 60 idle seconds");
// What an agent's run does at its beginning, while its model still thinks.
await measure("load them again", () => index.warm());
await measure("the first search after that", async () => `${(await search(store)).found} found`);
store.close();
rmSync(folder, { recursive: true });
