// How fast questions are answered from a library with very many chunks, beside the bare full-text query
// on the same file.
// Run: npm run bench -- recall [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MEMORY_TOOLS } from "#memory-tools";
import { recall } from "#recall";
import { buildMatchExpression, createSqliteStore, openDb, tokenizeQuery } from "#store";
import { sampleRun } from "#test/samples/records";
import { addRecordAbout, findLibrary, generateLibrary } from "./helpers/generate-library.ts";

const QUESTIONS = 100;
const FRIEND = "欧阳明月";
const RECORDS_OF_FRIEND = 3000;
const chunks = Number(process.argv[2] ?? 100_000);
const folder = mkdtempSync(join(tmpdir(), "bench-recall-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
const isNew = !existsSync(path);

const db = openDb(path);
const store = createSqliteStore("local", path, db);
/**
 * A library that already exists gets no records about the friend here, so the last kind of
 * question finds only what the file brings along.
 */
const library = isNew ? generateLibrary(store, chunks) : findLibrary(store);
if (isNew) {
  store.transaction(() => {
    for (let n = 0; n < RECORDS_OF_FRIEND; n++) addRecordAbout(store, library, FRIEND);
    for (const id of library.sourceIds) store.runs.insertRun(sampleRun(id, { status: "done" }));
  });
  // Moves the written pages from the write-ahead log into the database file and empties the log,
  // so that the questions need not read through a long log.
  db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
}
const { words } = library;
/**
 * Prepared once, so its time holds no compiling of SQL. In FTS5 a better match has a lower bm25
 * value, so ascending order puts the best 32 first.
 */
const bare = db.prepare(
  `SELECT rowid FROM source_chunks_fts WHERE source_chunks_fts MATCH ?
   ORDER BY bm25(source_chunks_fts) LIMIT 32`,
);
const environment = { store, sessionId: null, allowSoftOnly: false };

const ways = {
  "bare query": (query: string) => bare.all(buildMatchExpression(tokenizeQuery(query))).length,
  recall: async (query: string) => {
    const { hits } = await recall(environment, MEMORY_TOOLS.recall.input.parse({ query }));
    return hits.length;
  },
};
const english = (rarity?: "rare") => [1, 2, 3].map(() => words.english(rarity)).join(" ");
const kinds = {
  Chinese: () => words.chinese(3),
  English: () => english(),
  "rare Chinese words": () => words.chinese(3, "rare"),
  "rare English words": () => english("rare"),
  [`a name in ${RECORDS_OF_FRIEND} records`]: () => FRIEND,
};

try {
  for (const [kind, question] of Object.entries(kinds)) {
    // Drawn once for both ways, so that they answer the same questions. For the friend's name all
    // 100 are the same.
    const questions = Array.from({ length: QUESTIONS }, question);
    // The first 20 are asked without measuring, to warm caches and compiled code. They come again
    // among the measured ones.
    for (const query of questions.slice(0, 20))
      for (const ask of Object.values(ways)) await ask(query);

    // Both ways take turns, so that whatever else the computer does burdens them alike.
    const measured = new Map(
      Object.keys(ways).map((way) => [way, { times: [0], held: 0, found: 0 }]),
    );
    for (const query of questions) {
      for (const [way, ask] of Object.entries(ways)) {
        const its = measured.get(way)!;
        const { time, held, found } = await timed(() => ask(query));
        its.times.push(time);
        its.held = Math.max(its.held, held);
        // Counts questions with at least one hit, not hits: 32 rows add 1 and none add 0, so 100
        // is the most.
        its.found += Math.sign(found);
      }
    }
    // The list starts with a 0, which sorts to the front, so it has 101 entries. Index 50 is its
    // middle and holds the 50th smallest of the 100 measured times.
    const medianOf = (way: string) =>
      measured.get(way)!.times.toSorted((a, b) => a - b)[QUESTIONS / 2]!;
    const ratio = (medianOf("recall") / medianOf("bare query")).toFixed(2);
    console.log(`${kind}, ${QUESTIONS} questions: ${ratio} times the bare query (yardstick: 2)`);
    for (const [way, { held, found }] of measured) {
      const median = medianOf(way);
      const hold = `event loop held for at most ${ms(held)}`;
      console.log(`  ${way.padEnd(12)} median ${ms(median)}, ${hold}, ${found} answered`);
    }
  }
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}

/** How long it takes, and the longest time in which the event loop did nothing else. */
async function timed(ask: () => number | Promise<number>) {
  const start = performance.now();
  let last = start;
  let held = 0;
  let isDone = false;
  // Runs once in each turn of the event loop. The gap between two runs is the time in which
  // nothing else got its turn, and the longest gap is kept.
  const tick = () => {
    const now = performance.now();
    held = Math.max(held, now - last);
    last = now;
    if (!isDone) setImmediate(tick);
  };
  setImmediate(tick);
  const found = await ask();
  const time = performance.now() - start;
  isDone = true;
  // Called by hand to count the stretch since the last turn. A bare query never lets the loop
  // turn, so only this call measures it. With isDone set first, no further tick is scheduled.
  tick();
  return { time, held, found };
}

function ms(time: number): string {
  return `${time.toFixed(2).padStart(9)} ms`;
}
