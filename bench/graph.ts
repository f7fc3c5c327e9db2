// What the graph, the review queue and the timeline cost in a library with very many chunks.
// Run: npm run bench -- graph [chunks] [data folder, filled when it is empty]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withMemoryTx } from "#memory";
import { startLocalServer } from "#server";
import { getStoreProvider, newId, nowIso } from "#store";
import { remember } from "#test/samples/memory";
import { holdHierarchyWork, materializeSemanticTopic, readSemanticMembers } from "#topics";
import { addRecord, findLibrary, generateLibrary } from "./helpers/generate-library.ts";
import { collectGarbage, watched } from "./helpers/watched.ts";

const MOST_TOPICS = 500;
const TOPIC_SIZE = 20;

/**
 * The folder is the second argument, so a chunk count has to stand before it even when the folder
 * is already filled and the count goes unused.
 */
const given = process.argv[3];
const dataDir = given ?? mkdtempSync(join(tmpdir(), "bench-graph-"));
const server = await startLocalServer({ dataDir });
const store = getStoreProvider().open("local");
holdHierarchyWork(store);
// Only a store without sources is filled, so another run on the same folder measures what the
// earlier one left, its added record included.
if (store.sources.count() === 0) generateLibrary(store, Number(process.argv[2] ?? 100_000));
if (store.structure.listClusterStates().length === 0) addTopics();
/**
 * The ids are read back from the store, which serves a fresh and a kept library alike. The random
 * numbers start from the clock here, so the record added below does not repeat the ids of the
 * seeded generation.
 */
const library = findLibrary(store);
const [topic] = store.structure.listClusterStates();
const entityId = remember(store, { name: "陈默", assetClass: "entity", kind: "person" }).memoryId;
const view = { name: "A view", assetClass: "cognition", kind: "opinion" } as const;
const claims = Array.from({ length: 50 }, () =>
  remember(store, { ...view, assertedBy: "unknown", aboutEntityIds: [entityId] }),
);

function addTopics(): void {
  const members = readSemanticMembers(store).filter(({ ref }) => ref.kind === "node");
  // Members beyond the last full group get no topic here. 100,000 chunks give 20,000 nodes; if all
  // are members, they would fill 1,000 groups of 20, and the limit leaves 500. Fewer than 20
  // members give no topic, while the cluster request below needs one.
  const count = Math.min(MOST_TOPICS, Math.floor(members.length / TOPIC_SIZE));
  const found = { cosineSimilarity: 0.9, embeddingModelRevision: "bench", tier: 2 } as const;
  store.transaction(() => {
    for (let n = 0; n < count; n++) {
      const names = { nodeId: newId("node"), name: `Topic ${n}`, description: "" };
      const own = members.slice(n * TOPIC_SIZE, (n + 1) * TOPIC_SIZE);
      const times = { now: nowIso(), stableSince: nowIso() };
      materializeSemanticTopic(store, { ...found, ...names, ...times, members: own });
    }
  });
}

async function ask(name: string, path: string, body?: object): Promise<void> {
  const headers = { authorization: `Bearer ${server.token}`, connection: "close" };
  // Without a body this is undefined, which spreads to nothing, and the request stays a GET.
  const init = body && { method: "POST", body: JSON.stringify(body) };
  await watched(name, async () => {
    const answer = await fetch(server.origin + path, { ...init, headers });
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}`);
    // The body is read to its end inside the measurement, so the time covers the whole answer and
    // not just its headers.
    await answer.arrayBuffer();
  });
}

async function bare(name: string, read: () => unknown): Promise<void> {
  // This call is not measured, so what only a first call costs stays out of the yardstick.
  read();
  await watched(`yardstick, ${name}`, async () => read());
  collectGarbage();
}

await bare("readGraph", () => store.graph.readGraph());
await ask("the graph's thread starts", "/api/graph/reviews?sourceId=none");
await ask("first overview", "/api/graph/overview");
await ask("kept overview", "/api/graph/overview");
await ask("kept cluster", `/api/graph/clusters/${topic!.nodeId}`);
await ask("kept search", `/api/graph/search?q=${library.words.english()}`);
await ask("kept node", `/api/graph/nodes/${claims[0]!.memoryId}`);
await ask("first relations view", "/api/graph/overview?view=relations");
withMemoryTx(store, "bench", (changes) => {
  addRecord(store, library, 100);
  // addRecord has pushed its source id to the end of the list, so the last id is that of the
  // record just written.
  changes.add({ sourceIds: library.sourceIds.slice(-1) });
});
await ask("relations view after one more record", "/api/graph/overview?view=relations");
await ask("profile of an entity that 50 memories name", `/api/graph/entities/${entityId}`);
await ask("review queue", "/api/graph/reviews");
const decision = `/api/graph/reviews/attribution:${claims[0]!.contribId}/decide`;
await ask("review decision", decision, { decision: "self" });

await bare("timeline of 20,000", () => store.memory.timeline({ limit: 20_000, zoom: "year" }));
await ask("the timeline's thread starts", "/api/timeline/intervals");
await ask("buckets of all years", "/api/timeline/buckets?zoom=year");
await ask("buckets of five days", "/api/timeline/buckets?zoom=day&from=2025-03-01&to=2025-03-06");
await ask("a page of the list", "/api/timeline/list?mode=bound&zoom=year");
await ask("an event's detail", `/api/timeline/${library.eventIds[0]}`);

await server.close();
// A folder named on the command line stays for the next run.
if (!given) rmSync(dataDir, { recursive: true });
