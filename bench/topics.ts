// How fast topics are kept, beside a bare reading of their members. It leaves vectors and topics in the
// file.
// Run: npm run bench -- topics [chunks] [library file, generated when it is missing]
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { EMBEDDING_DIMENSIONS, EMBEDDING_REVISION } from "#recall";
import { createSqliteStore, newId, nowIso, openDb } from "#store";
import { scriptedEngine } from "#test/scripted-engine";
import {
  materializeSemanticTopic,
  previewSemanticHierarchy,
  readSemanticMembers,
  runSemanticHierarchy,
  shownTopicIds,
} from "#topics";
import { generateLibrary } from "./helpers/generate-library.ts";
import { SeededRandom } from "./helpers/random.ts";
import { collectGarbage, watched } from "./helpers/watched.ts";

/** How many members a subject has, on average. */
const SUBJECT_SIZE = 27;

const folder = mkdtempSync(join(tmpdir(), "bench-topics-"));
const path = process.argv[3] ?? join(folder, "kestrilon.db");
const isNew = !existsSync(path);
const store = createSqliteStore("local", path, openDb(path));
if (isNew) generateLibrary(store, Number(process.argv[2] ?? 20_000));

const random = new SeededRandom(1);
const direction = () =>
  Float32Array.from({ length: EMBEDDING_DIMENSIONS }, () => random.next() - 0.5);

const readAll = () => Promise.resolve(readSemanticMembers(store).length);
const count = await watched("bare readSemanticMembers, in the host", readAll);
collectGarbage();
const subjects = Array.from({ length: Math.ceil(count / SUBJECT_SIZE) }, direction);
console.log(`${count} members in ${subjects.length} subjects`);

/** Each text lies close to one of the subjects. */
function nearSomeSubject(): Float32Array {
  const noise = direction();
  return random.pick(subjects).map((value, at) => value + 0.3 * noise[at]!);
}
const deps = {
  embedder: { embed: (texts: readonly string[]) => Promise.resolve(texts.map(nearSomeSubject)) },
  engine: scriptedEngine(() => ({ name: "A topic", description: "What its members share" })),
};

/** With another `minMembers` the topics count as out of date, though no group changes. */
let minMembers = 11;
async function cycle(name: string): Promise<void> {
  const options = { minMembers: --minMembers };
  const { clusters, error } = await watched(name, () => runSemanticHierarchy(store, deps, options));
  console.log(" ", JSON.stringify({ ...clusters, error }));
}

await watched("starting the thread", () => shownTopicIds(store));
await cycle("a first cycle, which stores the missing vectors and the candidates");
await watched("a preview", () => previewSemanticHierarchy(store, { minMembers }));
await cycle("a whole cycle over cached vectors that writes nothing");

const members = readSemanticMembers(store).slice(-500);
const topic = {
  nodeId: newId("node_topic"),
  tier: 2,
  name: "Large",
  description: "Large",
} as const;
const now = nowIso();
const found = { stableSince: now, cosineSimilarity: 1, embeddingModelRevision: EMBEDDING_REVISION };
await watched(`writing a topic of ${members.length} members`, () =>
  Promise.resolve(materializeSemanticTopic(store, { ...topic, ...found, members, now })),
);

await store.readers.end();
store.close();
rmSync(folder, { recursive: true });
