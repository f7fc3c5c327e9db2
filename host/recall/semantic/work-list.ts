import { setImmediate } from "node:timers/promises";
import type { ChangedIds, SqliteStoreImpl } from "#store";
import type { RecallTarget } from "../request.ts";
import { RETRIEVAL_MODEL_REVISION } from "./passages.ts";

const KINDS = ["node", "event", "chunk"] as const;
const PAGE = 64;

/** What may lack vectors: first what has changed, then the rest of the library once. */
export class WorkList {
  readonly #store: SqliteStoreImpl;
  #changes: ChangedIds[] = [];
  readonly #changed = new Map<string, RecallTarget>();
  #page: RecallTarget[] = [];
  /** How far the pass over the whole library has come; null when it is done. */
  #pass: { kind: RecallTarget["kind"]; after: string } | null = { kind: "node", after: "" };

  constructor(store: SqliteStoreImpl) {
    this.#store = store;
  }

  addChange(changed: ChangedIds): void {
    this.#changes.push(changed);
  }

  add(target: RecallTarget): void {
    this.#changed.set(`${target.kind}:${target.memoryId}`, target);
  }

  /** Goes through the whole library again. */
  startOver(): void {
    this.#page = [];
    this.#pass = { kind: "node", after: "" };
  }

  /** Takes the next memory from the list; null when there is none left. */
  async next(): Promise<RecallTarget | null> {
    for (const changed of this.#changes.splice(0)) this.#addAll(changed);
    const [first] = this.#changed;
    if (first) {
      this.#changed.delete(first[0]);
      return first[1];
    }
    while (this.#page.length === 0 && this.#pass) {
      this.#turnPage(this.#pass);
      await setImmediate();
    }
    return this.#page.pop() ?? null;
  }

  #addAll({ nodeIds, eventIds, chunkIds, sourceIds }: ChangedIds): void {
    const { retrieval } = this.#store;
    const change = { nodeIds, eventIds, sourceIds };
    const affected = retrieval.chunksWithoutVectors(change, RETRIEVAL_MODEL_REVISION);
    for (const memoryId of nodeIds) this.add({ kind: "node", memoryId });
    for (const memoryId of eventIds) this.add({ kind: "event", memoryId });
    for (const memoryId of [...chunkIds, ...affected]) this.add({ kind: "chunk", memoryId });
  }

  #turnPage({ kind, after }: { kind: RecallTarget["kind"]; after: string }): void {
    const { retrieval } = this.#store;
    const ids = retrieval.targets(kind, after, PAGE);
    this.#page = retrieval
      .withoutVectors(kind, ids, RETRIEVAL_MODEL_REVISION)
      .map((memoryId) => ({ kind, memoryId }));
    const last = ids.at(-1);
    const nextKind = KINDS[KINDS.indexOf(kind) + 1];
    if (last !== undefined) this.#pass = { kind, after: last };
    else this.#pass = nextKind ? { kind: nextKind, after: "" } : null;
  }
}
