import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { growthRoutes, ingestRoutes, memoryRoutes, sourceRoutes, type BodyOf } from "#api";
import { setEngineResolver } from "#engine";
import { decideMerge, updateEvent } from "#managing";
import { reprojectMany, withMemoryTx } from "#memory";
import { startLocalServer, type LocalServer } from "#server";
import { getStoreProvider, newId, nowIso, type MemoryRef, type SqliteStoreImpl } from "#store";
import { clientOf } from "./library-client.ts";
import { scriptedEngine, useEngine } from "./scripted-engine.ts";

/** A record's words, which no other record has. */
interface Words {
  /** A merge makes it a word of the user's dictionary, which outlives the record. */
  name: string;
  /** Repeated in memories. */
  said: string[];
  /** Only in the text and in quotations. */
  quoted: string[];
}

/** Each line "name said quoted" becomes a claim, the last one an event. */
function read(text: string) {
  const lines = text.split("\n").filter((line) => /^\w+ \w+ ./.test(line));
  const [claims, events] = [lines.slice(0, -1), lines.slice(-1)];
  return {
    skill: "knowledge-extract",
    summary: FINISHING,
    tags: events.map((line) => line.split(" ")[1]),
    assets: claims.map((line, index) => {
      const [name, description] = line.split(" ");
      const kind = { assetClass: "knowledge", kind: "claim" };
      return { id: `a${index}`, ...kind, name, description, ...quoting(line) };
    }),
    memory_events: events.map((line) => {
      const [title, body] = line.split(" ");
      return { id: "v", eventType: "event", title, body, ...quoting(line) };
    }),
  };
}

const quoting = (quote: string) => ({
  assertedBy: "author",
  evidenceLevel: "direct",
  evidence: [{ quote }],
});

/** The summary of every window: a call that holds it comes after the first publishing. */
const FINISHING = "一份摘要。";

/** Numbers from 0 to below 1 that depend on the seed alone. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/** A library in a file, and a user who does anything to it. */
class RandomUser {
  /** What must not be in the file any more. */
  readonly gone = new Set<string>();
  readonly #folder: string;
  readonly #random: () => number;
  readonly #records = new Map<string, Words>();
  readonly #mergedNames = new Set<string>();
  #server!: LocalServer;
  #onFinishing: (() => void) | null = null;

  constructor(folder: string, seed: number) {
    this.#folder = folder;
    this.#random = randomNumbers(seed);
    useEngine(
      scriptedEngine(async (text, signal) => {
        if (text.includes(FINISHING) && this.#onFinishing) {
          this.#onFinishing();
          await new Promise((_, fail) =>
            signal!.addEventListener("abort", () => fail(signal!.reason)),
          );
        }
        return read(text);
      }),
    );
  }

  get store(): SqliteStoreImpl {
    return getStoreProvider().open("local");
  }

  get #client() {
    return clientOf(this.#server);
  }

  async open(): Promise<void> {
    this.#server = await startLocalServer({ dataDir: this.#folder });
  }

  close(): Promise<void> {
    return this.#server.close();
  }

  async act(): Promise<void> {
    const actions = {
      read: () => this.#read(),
      cancel: () => this.#cancel(),
      "read again": () => this.#readAgain(),
      correct: () => this.#operate({ operation: "correct", patch: { description: "更正" } }),
      rename: () => this.#operate({ operation: "correct", patch: { name: "改名" } }),
      date: async () => this.#date(),
      move: () => this.#move(),
      forget: () => this.#operate({ operation: "restrict", patch: { callPolicy: "restricted" } }),
      merge: async () => this.#merge(),
      redact: () => this.#redact(),
      delete: () => this.#delete(),
      reopen: () => this.close().then(() => this.open()),
    };
    const { read: add, delete: remove } = actions;
    await this.#oneOf([add, remove, ...Object.values(actions)])!();
  }

  #oneOf<Item>(items: Iterable<Item>): Item | undefined {
    const all = [...items];
    return all[Math.floor(this.#random() * all.length)];
  }

  #word(): string {
    return Array.from({ length: 12 }, () => this.#oneOf("bcdfghjklmnpqrtvwxz")).join("");
  }

  /** By name: ids differ from run to run. */
  #nodes() {
    return this.store.graph.listNodes().toSorted((a, b) => a.name.localeCompare(b.name));
  }

  async #add() {
    const [name, title] = [this.#word(), this.#word()];
    const said = [this.#word(), this.#word()];
    const quoted = [this.#word(), this.#word()];
    const content = `${name} ${said[0]} ${quoted[0]}\n\n${title} ${said[1]} ${quoted[1]}`;
    const items = [{ mediaType: "document", ingestVia: "paste", content } as const];
    const { body } = await this.#client.ask(ingestRoutes.ingest, { body: { items } });
    const { sourceId } = body.accepted[0]!;
    this.#records.set(sourceId, { name, said: [...said, title], quoted });
    return { jobId: body.jobId, sourceId };
  }

  async #read(): Promise<void> {
    await this.#client.jobEnd(await this.#add());
  }

  async #cancel(): Promise<void> {
    const finishing = new Promise<void>((reached) => (this.#onFinishing = reached));
    const job = await this.#add();
    await finishing;
    this.#onFinishing = null;
    const { runId } = this.store.runs.latestRun(job.sourceId)!;
    await this.#client.ask(memoryRoutes.cancelRun, { params: { runId } });
    await this.#client.jobEnd(job);
  }

  async #readAgain(): Promise<void> {
    const isUnread = (id: string) => this.store.runs.latestRun(id)?.status !== "done";
    const sourceId = this.#oneOf(this.#records.keys().filter(isUnread));
    if (!sourceId) return;
    const { body } = await this.#client.ask(ingestRoutes.retry, { params: { sourceId } });
    await this.#client.jobEnd(body);
  }

  async #operate(body: BodyOf<typeof memoryRoutes.operate>): Promise<void> {
    const id = this.#oneOf(this.#nodes())?.nodeId;
    if (id) await this.#client.ask(memoryRoutes.operate, { params: { kind: "node", id }, body });
  }

  /** By title: ids differ from run to run. */
  #event() {
    const { eventIds } = this.store.admin.exportIds();
    const events = eventIds.map((id) => this.store.memory.get(id)!);
    return this.#oneOf(events.toSorted((a, b) => a.title.localeCompare(b.title)));
  }

  #date(): void {
    const eventId = this.#event()?.eventId;
    if (eventId) updateEvent(this.store, { eventId, patch: { occurredAt: "2026-03-01" } });
  }

  /** To the other family, if anything still speaks for the memory. */
  async #move(): Promise<void> {
    const isEvent = this.#random() < 0.5;
    const [kind, targetClass] = isEvent
      ? (["event", "knowledge"] as const)
      : (["node", "event"] as const);
    const id = isEvent ? this.#event()?.eventId : this.#oneOf(this.#nodes())?.nodeId;
    if (!id) return;
    await this.#client.ask(growthRoutes.reclassify, {
      params: { kind, id },
      body: { targetClass },
    });
  }

  #merge(): void {
    const [a, b] = [this.#oneOf(this.#nodes()), this.#oneOf(this.#nodes())];
    if (!a || !b || a.nodeId === b.nodeId) return;
    const [aId, bId] = [a.nodeId, b.nodeId].toSorted() as [string, string];
    const candidateId = newId("merge");
    const pending = { status: "pending", createdAt: nowIso(), decidedAt: null } as const;
    this.store.merges.propose({
      candidateId,
      aId,
      bId,
      kind: a.kind,
      reason: "same_name",
      ...pending,
    });
    decideMerge(this.store, candidateId, "confirmed");
    this.#mergedNames.add(a.name).add(b.name);
  }

  async #redact(): Promise<void> {
    const [sourceId, words] = this.#oneOf(this.#records) ?? [];
    if (!sourceId || !words) return;
    const word = this.#oneOf([words.name, ...words.said, ...words.quoted])!;
    if (this.gone.has(word) || this.#mergedNames.has(word)) return;
    const { chunkId, content } = this.store.chunks
      .listBySource(sourceId)
      .find((chunk) => chunk.content.includes(word))!;
    const start = content.indexOf(word);
    const body = { chunkId, start, end: start + word.length };
    await this.#client.ask(sourceRoutes.redact, { params: { sourceId }, body });
    this.gone.add(word);
  }

  async #delete(): Promise<void> {
    const [sourceId, words] = this.#oneOf(this.#records) ?? [];
    if (!sourceId || !words) return;
    const { store } = this;
    const mode = this.#oneOf(["source_only", "exclusive", "cascade"] as const)!;
    const isAlone = ({ memoryKind, memoryId }: MemoryRef) =>
      store.contributions
        .listByMemory(memoryKind, memoryId)
        .every((contribution) => contribution.sourceId === sourceId);
    const memories = store.contributions.memoryIdsBySource(sourceId);
    const wereAlone = memories.every(isAlone);
    await this.#client.ask(sourceRoutes.delete, { body: { sourceIds: [sourceId], mode } });
    this.#records.delete(sourceId);

    for (const word of words.quoted) this.gone.add(word);
    const isLeft = ({ memoryId }: MemoryRef) =>
      store.graph.getNode(memoryId) ?? store.memory.get(memoryId);
    if (mode === "source_only" || (!wereAlone && memories.some(isLeft))) return;
    for (const word of words.said) this.gone.add(word);
    if (!this.#mergedNames.has(words.name)) this.gone.add(words.name);
  }
}

/** The ids of the memories that come out otherwise when they are computed anew. */
function staleMemories(store: SqliteStoreImpl): string[] {
  const { nodeIds, eventIds } = store.admin.exportIds();
  const memories: MemoryRef[] = [
    ...nodeIds.map((memoryId) => ({ memoryKind: "node" as const, memoryId })),
    ...eventIds.map((memoryId) => ({ memoryKind: "event" as const, memoryId })),
  ];
  const stamps = { revision: 0, currentVersionId: null, updatedAt: "" };
  const rowOf = ({ memoryId }: MemoryRef) =>
    JSON.stringify({ ...(store.graph.getNode(memoryId) ?? store.memory.get(memoryId)), ...stamps });
  const before = memories.map(rowOf);
  withMemoryTx(store, "anew", (changes) => reprojectMany(store, memories, "anew", changes));
  return memories
    .filter((memory, at) => rowOf(memory) !== before[at])
    .map(({ memoryId }) => memoryId);
}

/** Takes a library through random actions, closes it, and tells what is wrong with it then. */
export async function removeAtRandom(seed: number, actions: number) {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-random-"));
  const user = new RandomUser(folder, seed);
  await user.open();
  try {
    for (let done = 0; done < actions; done++) await user.act();
    const stale = staleMemories(user.store);
    // A closing has little time for the erasure, and leaves the rest to the next opening.
    await user.store.erasure.settled();
    await user.close();
    const bytes = readdirSync(folder)
      .filter((name) => name.startsWith("kestrilon.db"))
      .map((name) => readFileSync(join(folder, name), "latin1"))
      .join("");
    // The full-text index leaves out the letters that a word shares with the one before it.
    const left = [...user.gone].filter((word) => bytes.includes(word.slice(4)));
    using db = new DatabaseSync(join(folder, "kestrilon.db"));
    const integrity = db.prepare("PRAGMA integrity_check").get()!["integrity_check"];
    return { removed: user.gone.size, left, stale, integrity };
  } finally {
    await user.close();
    setEngineResolver(null);
    rmSync(folder, { recursive: true });
  }
}
