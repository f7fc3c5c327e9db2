// How fast questions are answered from a library with very many chunks, beside the bare full-text query
// on the same file: node bench/recall.ts [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MEMORY_TOOLS } from "#memory-tools";
import { runRecall } from "#recall";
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
  "SELECT chunk_id, rank FROM source_chunks_fts WHERE source_chunks_fts MATCH ? ORDER BY rank LIMIT 32",
);
const environment = { store, sessionId: null, allowSoftOnly: false };

const ways = {
  "bare query": (query: string) => bare.all(buildMatchExpression(tokenizeQuery(query))).length,
  recall: (query: string) =>
    runRecall(environment, MEMORY_TOOLS.recall.input.parse({ query })).hits.length,
};
const languages = {
  Chinese: () => words.chinese(3),
  English: () => [words.english(), words.english(), words.english()].join(" "),
};

try {
  for (const [language, question] of Object.entries(languages)) {
    const questions = Array.from({ length: QUESTIONS }, question);
    for (const query of questions.slice(0, 20)) for (const ask of Object.values(ways)) ask(query);

    // Both ways take turns, so that whatever else the computer does burdens them alike.
    const times: Record<string, number[]> = {};
    let found = 0;
    for (const query of questions) {
      for (const [way, ask] of Object.entries(ways)) {
        const start = performance.now();
        found += Math.sign(ask(query));
        (times[way] ??= []).push(performance.now() - start);
      }
    }
    console.log(`${language}: ${QUESTIONS} questions, ${found / 2} answered`);
    for (const [way, all] of Object.entries(times)) {
      const sorted = all.toSorted((a, b) => a - b);
      const [median, longest] = [sorted[QUESTIONS / 2]!, sorted.at(-1)!];
      console.log(`  ${way.padEnd(12)} median ${ms(median)}   longest ${ms(longest)}`);
    }
  }
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}

function ms(time: number): string {
  return `${time.toFixed(2).padStart(9)} ms`;
}
