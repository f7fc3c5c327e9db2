import {
  deriveRelationId,
  type ContributionRecord,
  type EvidenceRecord,
  type MemoryRef,
  type SqliteStoreImpl,
} from "#store";
import {
  sampleChunk,
  sampleEdge,
  sampleEvent,
  sampleNode,
  sampleSource,
} from "#test/samples/records";
import { SeededRandom } from "./random.ts";
import { Words } from "./words.ts";

const CHUNKS_PER_SOURCE = 100;
const CHUNKS_PER_TRANSACTION = 1000;

/** What later measurements need to find their way in a generated library. */
export type GeneratedLibrary = {
  sourceIds: string[];
  nodeIds: string[];
  eventIds: string[];
  words: Words;
  random: SeededRandom;
};

/**
 * Fills an empty library with one person's memory of a given number of chunks: a node for every 5 of
 * them with an edge to another node, an event for every 10, each with its contribution, evidence and
 * version. The same size and seed always give the same library.
 */
export function generateLibrary(
  store: SqliteStoreImpl,
  chunks: number,
  seed = 1,
): GeneratedLibrary {
  const random = new SeededRandom(seed);
  const library: GeneratedLibrary = {
    sourceIds: [],
    nodeIds: [],
    eventIds: [],
    words: new Words(random),
    random,
  };
  for (let first = 0; first < chunks; first += CHUNKS_PER_TRANSACTION) {
    const end = Math.min(first + CHUNKS_PER_TRANSACTION, chunks);
    store.transaction(() => {
      for (let at = first; at < end; at += CHUNKS_PER_SOURCE) {
        addRecord(store, library, Math.min(CHUNKS_PER_SOURCE, end - at));
      }
    });
  }
  return library;
}

/** The same for a library that was generated with this seed some time ago. */
export function findLibrary(store: SqliteStoreImpl, seed = 1): GeneratedLibrary {
  const words = new Words(new SeededRandom(seed));
  return { ...store.admin.exportIds(), words, random: new SeededRandom(Date.now()) };
}

/** One record with its chunks and the memories drawn from them. */
export function addRecord(store: SqliteStoreImpl, library: GeneratedLibrary, count: number): void {
  const { random, words, sourceIds } = library;
  const sourceId = random.id("");
  const capturedAt = timeOf(sourceIds.length);
  const title = words.text(4);
  store.sources.insert(
    sampleSource({
      sourceId,
      originalFilename: `${title}.md`,
      generatedTitle: title,
      titleOrigin: "source",
      chunkCount: count,
      pipelineStats: { extractedAt: capturedAt },
      capturedAt,
      createdAt: capturedAt,
      updatedAt: capturedAt,
    }),
  );
  sourceIds.push(sourceId);
  const chunks = makeChunks(library, sourceId, count);
  store.chunks.insertMany(chunks);
  chunks.forEach((chunk, ordinal) => {
    if (ordinal % 5 === 0) addNode(store, library, sourceId, chunk.chunkId, capturedAt);
    if (ordinal % 10 === 0) addEvent(store, library, sourceId, chunk.chunkId, capturedAt);
  });
}

/** A short record about somebody, who becomes a node of that record as in a real library. */
export function addRecordAbout(store: SqliteStoreImpl, library: GeneratedLibrary, name: string) {
  addRecord(store, library, 0);
  const sourceId = library.sourceIds.at(-1)!;
  const [chunk] = makeChunks(library, sourceId, 1);
  store.chunks.insertMany([{ ...chunk!, content: `${name}，${chunk!.content}` }]);
  addNode(store, library, sourceId, chunk!.chunkId, timeOf(library.sourceIds.length), name);
}

export function makeChunks(library: GeneratedLibrary, sourceId: string, count: number) {
  const { random, words } = library;
  return Array.from({ length: count }, (_, ordinal) =>
    sampleChunk({
      chunkId: random.id("chunk"),
      sourceId,
      ordinal,
      anchor: { key: `para:${ordinal}`, unit: "paragraph", path: [] },
      content: `${words.person()}，${words.text(60 + random.below(120))}`,
    }),
  );
}

function addNode(
  store: SqliteStoreImpl,
  library: GeneratedLibrary,
  sourceId: string,
  chunkId: string,
  at: string,
  person?: string,
): void {
  const { random, words, nodeIds } = library;
  const nodeId = random.id("node");
  const isEntity = person !== undefined || random.next() < 0.3;
  // A person is a new entity in every record: the closest people's names stand thousands of times.
  const isPerson = person !== undefined || (isEntity && random.next() < 0.5);
  const otherKind = isEntity ? random.pick(["org", "project", "concept"] as const) : "claim";
  const node = sampleNode({
    nodeId,
    assetClass: isEntity ? "entity" : "knowledge",
    kind: isPerson ? "person" : otherKind,
    name: isPerson ? (person ?? words.person()) : words.text(isEntity ? 2 : 10),
    description: words.text(20),
    createdAt: at,
    updatedAt: at,
  });
  node.searchText = `${node.name}\n${node.description}`;
  store.graph.writeNode(node, node.searchText);
  support(store, library, { memoryKind: "node", memoryId: nodeId }, sourceId, chunkId, at, node);
  if (nodeIds.length > 0) addEdge(store, nodeId, random.pickCommon(nodeIds), at);
  nodeIds.push(nodeId);
}

function addEdge(store: SqliteStoreImpl, fromNodeId: string, toNodeId: string, at: string): void {
  const relationId = deriveRelationId(fromNodeId, toNodeId, "related_to", { level: "task" });
  store.graph.writeEdge(
    sampleEdge({
      edgeId: relationId.replace("rel_", "edge_"),
      relationId,
      fromNodeId,
      toNodeId,
      createdAt: at,
      updatedAt: at,
    }),
  );
}

function addEvent(
  store: SqliteStoreImpl,
  library: GeneratedLibrary,
  sourceId: string,
  chunkId: string,
  at: string,
): void {
  const { random, words, eventIds } = library;
  const eventId = random.id("event");
  const event = sampleEvent({
    eventId,
    title: words.text(8),
    body: words.text(20),
    occurredAt: timeOf(random.below(20_000)).slice(0, 10),
    sourceRefs: [{ refKind: "source", sourceId, chunkId }],
    capturedAt: at,
    createdAt: at,
    updatedAt: at,
  });
  store.memory.writeEvent(event, `${event.title}\n${event.body}`);
  support(store, library, { memoryKind: "event", memoryId: eventId }, sourceId, chunkId, at, event);
  eventIds.push(eventId);
}

/** The contribution, evidence and version behind a memory. */
function support(
  store: SqliteStoreImpl,
  { random, words }: GeneratedLibrary,
  memory: MemoryRef,
  sourceId: string,
  chunkId: string,
  createdAt: string,
  projection: Record<string, unknown>,
): void {
  const contribId = random.id("contrib");
  const evidenceId = random.id("ev");
  const contribution: ContributionRecord = {
    ...memory,
    contribId,
    runId: null,
    windowIdx: null,
    sourceId,
    contentVersion: 1,
    coverage: { anchors: [] },
    origin: "extract",
    assertion: { evidenceIds: [evidenceId], ...projection },
    status: "active",
    createdAt,
    updatedAt: createdAt,
  };
  const evidence: EvidenceRecord = {
    ...memory,
    evidenceId,
    kind: "quote",
    contribId,
    memoryRevision: 1,
    sourceId,
    contentVersion: 1,
    chunkId,
    span: [0, 20],
    quote: words.text(10),
    matchStatus: "matched",
    speakerRole: "author",
    snapshotId: null,
    status: "active",
    createdAt,
  };
  store.contributions.insert(contribution);
  store.evidence.insertMany([evidence]);
  store.versions.insert({
    ...memory,
    versionId: random.id("ver"),
    revision: 1,
    projection,
    derivedFromContribs: [contribId],
    reason: "generated",
    createdAt,
  });
}

/** The records of a library are an hour apart. */
function timeOf(hour: number): string {
  return new Date(Date.UTC(2024, 0, 1, hour)).toISOString();
}
