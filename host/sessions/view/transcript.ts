import type { CallId, ItemId, RunId, ToolItem, TranscriptItem } from "#harness";

export interface ItemChange {
  item: TranscriptItem;
  /** The item appeared; otherwise it took the place of an earlier one with its id. */
  isNew: boolean;
}

/**
 * The visible items of one conversation, in the order in which they first appeared. It changes in place, so that a
 * long conversation costs no more per event than a short one; the items themselves are replaced, never changed.
 */
export class Transcript {
  /** The provider of the session, which decides how some failures are worded. */
  readonly provider: string;
  /** The notice of the compaction under way. */
  compacting: ItemId | null = null;
  /** The id of the conversation in which the coding agent remembers what was said. */
  thread: string | null = null;

  // A map keeps a key's place when its value is replaced, so this also holds the order.
  readonly #items = new Map<ItemId, TranscriptItem>();
  readonly #idsOfRun = new Map<RunId, Set<ItemId>>();
  readonly #toolOfCall = new Map<CallId, ItemId>();
  #changed: ItemChange[] = [];
  #removed: ItemId[] = [];

  constructor(provider: string) {
    this.provider = provider;
  }

  get(id: ItemId): TranscriptItem | undefined {
    return this.#items.get(id);
  }

  items(): TranscriptItem[] {
    return [...this.#items.values()];
  }

  itemsOfRun(runId: RunId): TranscriptItem[] {
    const ids = this.#idsOfRun.get(runId) ?? [];
    return [...ids].flatMap((id) => {
      const item = this.#items.get(id);
      return item?.runId === runId ? [item] : [];
    });
  }

  /** The first tool row of a call. */
  toolOfCall(callId: CallId): ToolItem | undefined {
    const id = this.#toolOfCall.get(callId);
    const item = id && this.#items.get(id);
    return item?.kind === "tool" ? item : undefined;
  }

  /** Replaces the item of the same id at its place, or adds the item at the end. */
  put(item: TranscriptItem): void {
    this.#changed.push({ item, isNew: !this.#items.has(item.id) });
    this.#items.set(item.id, item);
    if (item.runId) {
      const ids = this.#idsOfRun.get(item.runId);
      if (ids) ids.add(item.id);
      else this.#idsOfRun.set(item.runId, new Set([item.id]));
    }
    if (item.kind === "tool" && !this.#toolOfCall.has(item.callId))
      this.#toolOfCall.set(item.callId, item.id);
  }

  removeRun(runId: RunId): void {
    for (const item of this.itemsOfRun(runId)) {
      this.#items.delete(item.id);
      if (item.kind === "tool") this.#toolOfCall.delete(item.callId);
      this.#removed.push(item.id);
    }
    this.#idsOfRun.delete(runId);
  }

  /** What changed since the last call. */
  takeChanges(): { changed: ItemChange[]; removed: ItemId[] } {
    const changes = { changed: this.#changed, removed: this.#removed };
    this.#changed = [];
    this.#removed = [];
    return changes;
  }
}
