// How fast questions are answered from a library with very many chunks, beside the bare full-text query
// on the same file: node bench/recall.ts [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MEMORY_TOOLS } from "#memory-tools";
import { recall } from "#recall";
import { buildMatchExpression, createSqliteStore, openDb, tokenizeQuery } from "#store";
import { findLibrary, generateLibrary } from "./generate-library.ts";

const QUESTIONS = 200;
const chunks = Number(process.argv[2] ?? 10_000);
const folder = mkdtempSync(join(tmpdir(), "bench-recall-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
const isNew = !existsSync(path);

const db = openDb(path);
const store = createSqliteStore("local", path, db);
const { words } = isNew ? generateLibrary(store, chunks) : findLibrary(store);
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
const languages = {
  Chinese: () => words.chinese(3),
  English: () => [words.english(), words.english(), words.english()].join(" "),
};

try {
  for (const [language, question] of Object.entries(languages)) {
    const questions = Array.from({ length: QUESTIONS }, question);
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
        its.found += Math.sign(found);
      }
    }
    console.log(`${language}: ${QUESTIONS} questions`);
    for (const [way, { times, held, found }] of measured) {
      const median = times.toSorted((a, b) => a - b)[QUESTIONS / 2]!;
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
  tick();
  return { time, held, found };
}

function ms(time: number): string {
  return `${time.toFixed(2).padStart(9)} ms`;
}
