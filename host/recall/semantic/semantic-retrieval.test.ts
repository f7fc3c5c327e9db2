import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { withMemoryTx } from "#memory";
import { MEMORY_TOOLS } from "#memory-tools";
import { openDatabase, type SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { putSmallModel, smallModelFiles } from "#test/small-model";
import { createLocalEmbedder } from "../embeddings/embedder.ts";
import type { RecallEnvironment } from "../request.ts";
import { runRecall } from "../run-recall.ts";
import { passagesOf, RETRIEVAL_MODEL_REVISION } from "./passages.ts";
import type { RetrievalOptions } from "./semantic-retrieval.ts";
import { searchSemanticRecall, startSemanticRetrieval } from "./services.ts";

const FACT = { assetClass: "knowledge", kind: "claim" } as const;

type Question = { query: string } & Partial<ReturnType<typeof MEMORY_TOOLS.recall.input.parse>>;

const cacheDir = mkdtempSync(join(tmpdir(), "semantic-model-"));
const localModel = { files: smallModelFiles(), allowDownload: false };
const embedder = createLocalEmbedder({ cacheDir, ...localModel });
putSmallModel(cacheDir);

afterAll(async () => {
  await embedder.close();
  rmSync(cacheDir, { recursive: true });
});

/** A library with an index, which tells what the model was given to read. */
function indexedLibrary(options: RetrievalOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), "semantic-"));
  const store = openTestStore(join(folder, "library.db"));
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const read: string[] = [];
  const createEncoder = () => ({
    ...embedder,
    embedPassages(texts: readonly string[], how?: { urgent?: boolean }) {
      if (!how?.urgent) read.push(...texts);
      return embedder.embedPassages(texts, how);
    },
    close: async () => {},
  });
  const index = startSemanticRetrieval(store, {
    createEncoder,
    loadTimeoutMs: 60_000,
    queryTimeoutMs: 60_000,
    ...options,
  });
  const search = (question: Question, reader: Partial<RecallEnvironment> = {}) => {
    const environment = { store, sessionId: null, allowSoftOnly: false, ...reader };
    return searchSemanticRecall(environment, MEMORY_TOOLS.recall.input.parse(question));
  };
  const ask = async (question: Question) => {
    const environment = { store, sessionId: null, allowSoftOnly: false };
    const request = MEMORY_TOOLS.recall.input.parse(question);
    return runRecall(environment, request, await search(question));
  };
  return { folder, store, index, read, search, ask };
}

const found = ({ hits }: { hits: { id: string }[] }) => hits.map(({ id }) => id);

function of(sourceId: string) {
  return { scope: "assets" as const, filters: { sourceIds: [sourceId] } };
}

function hide(store: SqliteStoreImpl, nodeId: string): void {
  withMemoryTx(store, "hide", (changes) => {
    store.graph.patchNode(nodeId, { visibility: "hidden" });
    changes.add({ nodeIds: [nodeId] });
  });
}

test("a question finds what shares no word with it, until the memory is hidden", async () => {
  const { store, index, ask } = indexedLibrary();
  const pottery = remember(store, { ...FACT, name: "陶器", description: "窑" });
  const sea = remember(store, { ...FACT, name: "ocean", description: "sea" });
  await index.rebuild();
  const answer = await ask({ query: "ceramics furnace", scope: "assets" });
  expect(found(answer)).toEqual([pottery.memoryId]);
  expect(answer.meta.coverage).toMatchObject({ semantic: true, semanticStatus: "ready" });
  expect(found(await ask({ query: "kiln" }))).toEqual([pottery.chunkId, pottery.memoryId]);

  hide(store, pottery.memoryId);
  expect(found(await ask({ query: "ceramics furnace" }))).toEqual([]);
  await index.rebuild();
  expect(found(await ask({ query: "海" }))).toContain(sea.memoryId);
  const indexed = store.retrieval.page(RETRIEVAL_MODEL_REVISION).map(({ memoryId }) => memoryId);
  expect(indexed).toEqual([sea.chunkId, sea.memoryId]);
});

test("passages that hold the word come first, however many are nearer in meaning", async () => {
  const { store, index, ask } = indexedLibrary();
  const passage = (content: string) =>
    remember(store, { ...FACT, name: "x", description: "x" }, { content }).chunkId;
  // To the small model all words that it doesn't know mean the same.
  for (let n = 0; n < 40; n++) passage(`unknown${n}`);
  const once = passage("rain rain rain zanzibar");
  const often = Array.from({ length: 6 }, () => passage("sea sea sea quokka"));
  for (let n = 0; n < 8; n++) passage(`doctor doctor doctor doctor doctor pottery ${n}`);
  const alike = passage("窑 ceramics");
  await index.rebuild();
  const hits = async (query: string) => found(await ask({ query, scope: "verbatim" }));
  expect((await hits("zanzibar"))[0]).toBe(once);
  expect((await hits("quokka")).slice(0, 6).toSorted()).toEqual(often.toSorted());
  expect(await hits("pottery kiln")).toContain(alike);
});

test("the time limit begins when the model is loaded, but nobody waits for a download", async () => {
  let isAtHand = true;
  let loaded = Promise.withResolvers<void>();
  const { store, index, search } = indexedLibrary({
    queryTimeoutMs: 1200,
    createEncoder: () => ({
      isAtHand: () => isAtHand,
      warm: () => loaded.promise,
      embedPassages: (texts, how) => loaded.promise.then(() => embedder.embedPassages(texts, how)),
      close: async () => {},
    }),
  });
  loaded.resolve();
  remember(store, { ...FACT, name: "rain", description: "drizzle" });
  await index.rebuild();
  const limits: number[] = [];
  const ends: AbortController[] = [];
  const timeout = vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => {
    limits.push(ms);
    return ends[ends.push(new AbortController()) - 1]!.signal;
  });
  onTestFinished(() => timeout.mockRestore());

  [isAtHand, loaded] = [false, Promise.withResolvers()];
  const duringDownload = search({ query: "雨" });
  ends[0]!.abort();
  expect((await duringDownload).searched).toBe(false);
  isAtHand = true;
  const whileLoading = search({ query: "雨" });
  expect(limits).toEqual([1200, 60_000]);
  loaded.resolve();
  expect((await whileLoading).searched).toBe(true);
  expect(limits).toEqual([1200, 60_000, 1200]);
});

test("vectors of texts that were cut in another way are replaced", async () => {
  const { store, index } = indexedLibrary();
  const { chunkId } = remember(store, { ...FACT, name: "rain", description: "drizzle" });
  const [passage] = passagesOf(store, { kind: "chunk", memoryId: chunkId });
  store.retrieval.replace(
    { ...passage!, modelRevision: "earlier" },
    await embedder.embed(["a", "b"]),
  );
  await index.rebuild();
  expect(store.retrieval.page("earlier")).toEqual([]);
  expect(store.retrieval.page(RETRIEVAL_MODEL_REVISION)).toHaveLength(2);
});

test("each reader gets what it may see, and of a memory the passages that it asks for", async () => {
  const { store, index, search } = indexedLibrary();
  const own = { source: { originSessionId: "session" } };
  const { memoryId, ...first } = remember(store, { ...FACT, name: "rain", description: "drizzle" });
  const second = remember(store, { ...FACT, name: "rain", description: "kiln" }, { memoryId });
  const deposited = remember(store, { ...FACT, name: "bicycle", description: "bike" }, own);
  await index.rebuild();
  const near = async (...question: Parameters<typeof search>) =>
    (await search(...question)).candidates.map(({ unitKey }) => JSON.parse(unitKey)[2]);

  expect(await near({ query: "雨", ...of(first.sourceId) })).toEqual([first.contribId]);
  expect(await near({ query: "雨", ...of(second.sourceId) })).toEqual([second.contribId]);
  const session = { sessionId: "session" };
  const question = { query: "自行车", scope: "assets" } as const;
  expect(await near(question, session)).toEqual([]);
  expect(await near({ ...question, includeCurrentSession: true }, session)).toEqual([
    deposited.contribId,
  ]);
});

test("a change has only its own texts read again", async () => {
  const { store, index, read } = indexedLibrary();
  const old = remember(store, { ...FACT, name: "rain", description: "drizzle" });
  await index.rebuild();
  expect(read.toSorted()).toEqual(["drizzle", "rain\ndrizzle"]);

  read.length = 0;
  remember(store, { ...FACT, name: "sea", description: "ocean" });
  remember(store, { ...FACT, name: "rain", description: "rain" }, { memoryId: old.memoryId });
  await index.rebuild();
  expect(read.toSorted()).toEqual(["ocean", "rain", "rain\nrain", "sea\nocean"]);

  // The next start finds everything in place.
  read.length = 0;
  const again = openTestStore(store.path);
  onTestFinished(() => again.close());
  const createEncoder = vi.fn<() => typeof embedder>();
  const restarted = startSemanticRetrieval(again, { createEncoder });
  await restarted.rebuild();
  expect(restarted.status).toBe("ready");
  expect(createEncoder).not.toHaveBeenCalled();
});

test("a text that changes while the model reads it is read again", async () => {
  let change: (() => void) | undefined;
  const { store, index, search } = indexedLibrary({
    createEncoder: () => ({
      ...embedder,
      async embedPassages(texts, how) {
        const vectors = await embedder.embedPassages(texts, how);
        if (texts.includes("drizzle")) change?.();
        return vectors;
      },
      close: async () => {},
    }),
  });
  const { chunkId } = remember(store, { ...FACT, name: "bike", description: "drizzle" });
  change = () => store.chunks.rewriteContent(chunkId, "kiln");
  await index.rebuild();
  const near = async (query: string) =>
    (await search({ query, scope: "verbatim" })).candidates.map(({ memoryId }) => memoryId);
  expect(await near("furnace")).toEqual([chunkId]);
  expect(await near("rain")).toEqual([]);
});

test("a text that the model can't read is left out alone", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { store, index, ask } = indexedLibrary();
  const { chunkId } = remember(store, { ...FACT, name: "hm", description: "hm" });
  const readable = remember(store, { ...FACT, name: "rain", description: "drizzle" });
  await index.rebuild();
  expect(index.status).toBe("ready");
  expect(found(await ask({ query: "雨" }))).toContain(readable.memoryId);
  expect(warn.mock.calls.join()).toContain(chunkId);
  warn.mockRestore();
});

test("without the model's files recall goes by words and says so; once they are there it recovers", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { folder, store, index, ask } = indexedLibrary({
    createEncoder: (signal) => createLocalEmbedder({ cacheDir: folder, ...localModel, signal }),
  });
  const { memoryId } = remember(store, { ...FACT, name: "陶器", description: "窑" });
  await index.rebuild();
  const answer = await ask({ query: "陶器" });
  expect(found(answer)).toContain(memoryId);
  expect(answer.meta.notes.join()).toContain("语义检索暂不可用");
  expect(warn.mock.calls).toEqual([
    ["[retrieval] indexing unavailable:", "embedding_assets_unavailable"],
  ]);

  // Record after record arrives, and nothing is tried again for half a minute.
  const rebuild = vi.spyOn(index, "rebuild");
  for (let second = 0; second < 29; second++) {
    remember(store, { ...FACT, name: "rain", description: "drizzle" });
    vi.advanceTimersByTime(1000);
  }
  expect(rebuild).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(rebuild).toHaveBeenCalledOnce();
  await index.rebuild();
  expect(warn).toHaveBeenCalledTimes(2);
  // The next attempt comes by itself, later each time, and a change doesn't bring it forward.
  remember(store, { ...FACT, name: "rain", description: "drizzle" });
  vi.advanceTimersByTime(59_999);
  expect(rebuild).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1);
  expect(rebuild).toHaveBeenCalledTimes(3);
  await index.rebuild();
  warn.mockRestore();

  putSmallModel(folder);
  // Half a minute later a question is enough to try again, whichever way the clock was set meanwhile.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  await ask({ query: "pottery" });
  await vi.waitFor(() => expect(index.status).toBe("ready"), 60_000);
  expect(found(await ask({ query: "pottery" }))).toContain(memoryId);
});

test("a damaged vector costs only the passage that it belongs to", async () => {
  const { store, index, ask } = indexedLibrary();
  const { memoryId } = remember(store, { ...FACT, name: "rain", description: "drizzle" });
  await index.rebuild();
  const database = openDatabase(store.path);
  database.exec(`UPDATE retrieval_embeddings SET vector = zeroblob(length(vector))
    WHERE memory_kind = 'chunk'`);
  database.close();
  expect(found(await ask({ query: "雨" }))).toEqual([memoryId]);
});

test("what is not ready, not allowed or too much is answered at once", async () => {
  const { store, index, search } = indexedLibrary();
  const status = async (query: string) => {
    const { searched, status } = await search({ query });
    return [searched, status];
  };
  expect(await status("rain")).toEqual([false, "indexing"]);
  await index.rebuild();
  expect(await status("rain")).toEqual([true, "ready"]);
  expect(await status("x".repeat(2049))).toEqual([false, "unavailable"]);

  remember(store, { ...FACT, name: "rain", description: "drizzle" });
  await index.rebuild();
  const crowd = await Promise.all(Array.from({ length: 5 }, () => status("rain")));
  expect(crowd.map(([searched]) => searched)).toEqual([true, true, true, true, false]);

  const interrupted = status("rain");
  store.close();
  expect(await interrupted).toEqual([false, "unavailable"]);
  expect(await status("rain")).toEqual([false, "unavailable"]);
});
