// How long it takes to choose the names that a model is told, for records of a few sizes.
// Run: npm run bench -- known-names [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createRun } from "#publishing";
import { createSqliteStore, openDb } from "#store";
import { sampleSource } from "#test/samples/records";
import { runContext } from "../host/extraction/context/run-context.ts";
import { generateLibrary } from "./helpers/generate-library.ts";
import { SeededRandom } from "./helpers/random.ts";
import { watched } from "./helpers/watched.ts";
import { Words } from "./helpers/words.ts";

const folder = mkdtempSync(join(tmpdir(), "bench-names-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
const isNew = !existsSync(path);
const store = createSqliteStore("local", path, openDb(path));

/** A text with the library's own words (seed 1) mentions very many names, another one hardly any. */
function chunksOf(characters: number, seed: number) {
  const words = new Words(new SeededRandom(seed));
  return Array.from({ length: characters / 1000 }, () => ({
    content: Buffer.from(words.text(500).slice(0, 1000)).toString(),
  }));
}

try {
  if (isNew) generateLibrary(store, Number(process.argv[2] ?? 200_000));
  const source = sampleSource();
  const { sourceId } = source;
  store.sources.insert(source);
  const coverage = { anchors: [] };
  const run = createRun(store, { sourceId, contentVersion: 1, kind: "full", coverage, params: {} });
  for (const characters of [3000, 2_000_000]) {
    for (const seed of [1, 2]) {
      const chunks = chunksOf(characters, seed);
      await watched(`${characters} characters, words ${seed}`, () =>
        runContext(store, run, {}, { chunks }),
      );
    }
  }
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
