// How fast the store works on a library with very many chunks.
// Run: npm run bench -- library [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createSqliteStore, openDb, tokenizeQuery } from "#store";
import { sampleSource } from "#test/samples/records";
import { addRecord, findLibrary, generateLibrary, makeChunks } from "./helpers/generate-library.ts";

/**
 * Times the store's operations one after another on a single library, each printed as one line.
 * The library is opened from the file named in the third argument, or generated first if there is
 * none. The steps change what the later ones meet: records and chunks are added, nodes rewritten,
 * records deleted, and the erasure at the end has the deleted records' words to work on. Without a
 * file argument, everything lies in a temporary folder that goes at the end.
 */
const chunkCount = Number(process.argv[2] ?? 200_000);
const folder = mkdtempSync(join(tmpdir(), "bench-library-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
/**
 * Asked before openDb runs, because opening creates the missing file and the answer would then be
 * wrong.
 */
const isNew = !existsSync(path);

/** The median time of a few runs, in milliseconds. */
function measure(work: () => unknown, runs = 15): number {
  const times = Array.from({ length: runs }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  // Of 15 sorted times this takes index 7, of 3 index 1, of 1 index 0, so a single slow run
  // doesn't shift the result. Work isn't awaited, so a promise's time wouldn't count.
  return times.toSorted((a, b) => a - b)[Math.floor(runs / 2)]!;
}

function print(name: string, ms: number, note = ""): void {
  console.log(`${name.padEnd(46)} ${ms.toFixed(ms < 10 ? 2 : 0).padStart(8)} ms  ${note}`);
}

const db = openDb(path);
const store = createSqliteStore("local", path, db);
try {
  const start = performance.now();
  const library = isNew ? generateLibrary(store, chunkCount) : findLibrary(store);
  const seconds = (performance.now() - start) / 1000;
  const megabytes = Math.round(statSync(path).size / 2 ** 20);
  const { random, words, nodeIds, eventIds, sourceIds } = library;
  print(
    isNew ? "generate" : "open",
    seconds * 1000,
    `${nodeIds.length} nodes, ${eventIds.length} events, ${megabytes} MB`,
  );

  const sourceId = random.id("");
  store.sources.insert(sampleSource({ sourceId }));
  const chunks = makeChunks(library, sourceId, 1000);
  // A single run, since a second would meet the same chunks again, which is what the next
  // measurement is about. The rate follows from 1,000 chunks times 1,000 ms: 40 ms gives 25,000 a
  // second.
  const writing = measure(() => store.chunks.insertMany(chunks), 1);
  print("write 1,000 chunks", writing, `${Math.round(1e6 / writing)} a second`);
  print(
    "replace 1,000 chunks",
    measure(() => store.chunks.insertMany(chunks), 3),
  );
  print(
    "one record of 100 chunks with its memories",
    measure(() => addRecord(store, library, 100)),
  );

  const node = () => store.graph.getNode(random.pick(nodeIds))!;
  print(
    "replace a node",
    measure(() => store.graph.writeNode(node(), words.text(30))),
  );

  const bare = db.prepare(
    "SELECT chunk_id, rank FROM source_chunks_fts WHERE source_chunks_fts MATCH ? ORDER BY rank LIMIT 51",
  );
  const queries = Array.from({ length: 15 }, () => tokenizeQuery(words.text(3)));
  // Both kinds of query move this counter on. Each measurement makes 15 runs over 15 queries, so
  // each goes through the whole list once and the two medians compare like with like.
  let at = 0;
  const page = () => store.search.chunks(queries[at++ % queries.length]!, { limit: 50 });
  // Quotes make each term a plain string to the full-text syntax, so that a word such as OR isn't
  // read as an operator.
  const bareQuery = () =>
    bare.all(queries[at++ % queries.length]!.map((term) => `"${term}"`).join(" OR "));
  // The times of these rounds are dropped; they fill the caches, so that neither side of the ratio
  // pays for the first reads.
  for (const warmUp of [page, bareQuery]) measure(warmUp);
  const bareTime = measure(bareQuery);
  const pageTime = measure(page);
  print(
    "full-text page of chunks",
    pageTime,
    `${(pageTime / bareTime).toFixed(2)} of the bare query`,
  );

  print(
    "nodes by exact name",
    measure(() => store.search.exactNodes(node().name.toLowerCase())),
  );
  print(
    "record list, first page",
    measure(() => store.sources.list()),
  );
  print(
    "record list, by text",
    measure(() => store.sources.matching(words.text(1))),
  );
  const { isPartial } = store.sources.matching("茶");
  print(
    "record list, by a lone character",
    measure(() => store.sources.matching("茶"), 3),
    isPartial ? "of the newer records, until the time was over" : "of all records",
  );
  print(
    "newest 500 nodes",
    measure(() => store.graph.listNodes()),
  );
  print(
    "timeline, first page",
    measure(() => store.memory.timeline()),
  );
  print(
    "events of a record",
    measure(() => store.memory.listBySourceRef(random.pick(sourceIds))),
  );
  // Popping inside the work gives each of the three runs a record that is still there.
  print(
    "delete a record and its memories",
    measure(() => store.admin.deleteSources([sourceIds.pop()!], "cascade"), 3),
  );
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const erasing = performance.now();
  store.erasure.begin();
  await store.erasure.settled();
  // The histogram counts in nanoseconds: 12,000,000 becomes 12 ms.
  const longest = Math.round(delays.max / 1e6);
  print(
    "erase their words, in the background",
    performance.now() - erasing,
    `at most ${longest} ms at a time`,
  );
  // A library file that was passed in is spared, so that a later run can open it again.
  if (!process.argv[3]) {
    print(
      "wipe",
      measure(() => store.admin.wipeMemory(), 1),
    );
    print(
      "compact after the wipe",
      measure(() => store.admin.compactAfterWipe(), 1),
    );
  }
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
