// How long one record's memories take to be written into a library with very many others.
// Run: npm run bench -- publishing [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AssetResult } from "#model-results";
import { completeRun, createRun, publishRun, stageWindow, startRun } from "#publishing";
import { createSqliteStore, openDb } from "#store";
import { sampleSource } from "#test/samples/records";
import { generateLibrary, makeChunks, type GeneratedLibrary } from "./helpers/generate-library.ts";
import { SeededRandom } from "./helpers/random.ts";
import { Words } from "./helpers/words.ts";

const WINDOWS = 20;
const ASSETS_PER_WINDOW = 10;

/**
 * The count matters only when a library is generated. A file that already exists is used with
 * whatever it holds.
 */
const chunkCount = Number(process.argv[2] ?? 200_000);
const folder = mkdtempSync(join(tmpdir(), "bench-publishing-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
/**
 * Asked before the store is opened, since an opening that creates the file would make a new
 * library look like an existing one.
 */
const isNew = !existsSync(path);
const store = createSqliteStore("local", path, openDb(path));
if (isNew) generateLibrary(store, chunkCount);

const random = new SeededRandom(Date.now());
const words = new Words(random);
/**
 * Carries only the words and random numbers that makeChunks draws from. Its id lists start empty
 * even when the file holds many records.
 */
const library: GeneratedLibrary = { sourceIds: [], nodeIds: [], eventIds: [], words, random };
/**
 * Read once, before the rounds, so entities that the rounds publish are not picked later.
 */
const known = store.graph.listNodes({ assetClass: "entity", limit: 20_000 });

/** Half of what a record speaks of are entities, some of them with names that the library knows. */
function answerTo(quotes: string[]): AssetResult {
  const evidence = () => [{ quote: random.pick(quotes) }];
  const ids = Array.from({ length: ASSETS_PER_WINDOW }, (_, index) => `a${index}`);
  return AssetResult.parse({
    skill: "bench",
    assets: ids.map((id, index) => {
      // Even indexes take the kind of a known entity, and about half of those also its name, so
      // some two or three of the ten assets name something known. As 0 is even, "a0" is an entity,
      // which the claims, the edges and the events below refer to.
      const entity = index % 2 === 0 ? random.pick(known) : null;
      const name = entity && random.next() < 0.5 ? entity.name : words.text(3);
      return {
        id,
        ...(entity
          ? { assetClass: "entity", kind: entity.kind }
          : { assetClass: "knowledge", kind: "claim", aboutRefs: ["a0"], anchorRef: "a1" }),
        name,
        description: words.text(20),
        evidence: evidence(),
      };
    }),
    edges: ids
      .slice(1)
      .map((to) => ({ relation: "related_to", from: "a0", to, evidence: evidence() })),
    memory_events: [0, 1, 2].map(() => ({
      eventType: "event",
      title: words.text(6),
      occurredAt: "2026-03-01",
      subjectKind: "entity",
      subjectRef: "a0",
      evidence: evidence(),
    })),
    dictionary: [{ term: words.text(1), entryType: "term" }],
  });
}

function stageRecord(): string {
  const source = sampleSource();
  const { sourceId } = source;
  store.sources.insert(source);
  const chunks = makeChunks(library, sourceId, WINDOWS * 5);
  // Chunks go in before the run, whose coverage lists their anchors, and before the windows, which
  // name them by id.
  store.chunks.insertMany(chunks);
  const coverage = { anchors: chunks.map(({ anchor }) => anchor.key!) };
  const run = createRun(store, { sourceId, contentVersion: 1, kind: "full", coverage, params: {} });
  const { runId } = startRun(store, run.runId);
  for (let idx = 0; idx < WINDOWS; idx++) {
    // Five chunks belong to each window without overlap: window 3 has chunks 15 to 19, and the 20
    // windows use up all 100.
    const own = chunks.slice(idx * 5, idx * 5 + 5);
    // Cut straight from the window's own chunks, characters 10 to 39, so each quote stands word
    // for word in the text that stageWindow gets.
    const answer = answerTo(own.map(({ content }) => content.slice(10, 40)));
    store.runs.upsertWindow({
      runId,
      idx,
      chunkIds: own.map(({ chunkId }) => chunkId),
      status: "staged",
      staged: stageWindow(answer, own, 1),
      error: null,
      publishedAt: null,
    });
  }
  return runId;
}

/** Each is one transaction, for which the event loop waits. */
function print(work: string, times: number[]): void {
  const list = times.map((ms) => ms.toFixed(0)).join(", ");
  console.log(`${work.padEnd(10)} ${list} ms`);
}

try {
  // Staging happens before the clock starts, so only publishing and completing are timed. Each of
  // the five rounds stages a new record in the same library, which therefore grows a little from
  // round to round.
  const times = Array.from({ length: 5 }, () => {
    const runId = stageRecord();
    const start = performance.now();
    publishRun(store, runId);
    const published = performance.now();
    completeRun(store, runId);
    return [published - start, performance.now() - published];
  });
  print(
    "publish",
    times.map(([publish]) => publish!),
  );
  print(
    "complete",
    times.map(([, complete]) => complete!),
  );
} finally {
  store.close();
  // Takes a generated library with it. A file named on the command line lies outside this folder
  // and stays, with the records of the five rounds in it.
  rmSync(folder, { recursive: true });
}
