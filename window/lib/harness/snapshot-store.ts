import { assertNever, type Snapshot, type TranscriptItem, type UiEvent } from "#harness";

/** A live copy of one session, brought up to date by the events of its stream. */
export class SnapshotStore {
  #snapshot: Snapshot | null = null;
  readonly #listeners = new Set<(snapshot: Snapshot) => void>();

  get snapshot(): Snapshot | null {
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: Snapshot) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Whether the event changed anything. */
  apply(event: UiEvent): boolean {
    const next = reduce(this.#snapshot, event);
    if (next === null || next === this.#snapshot) return false;
    this.#snapshot = next;
    for (const listener of this.#listeners) listener(next);
    return true;
  }
}

/** The snapshot after one event: the same value when the event is old or changes nothing. */
function reduce(snapshot: Snapshot | null, event: UiEvent): Snapshot | null {
  if (event.type === "snapshot") return event.snapshot;
  if (!snapshot || event.revision < snapshot.revision) return snapshot;
  const { revision } = event;
  const { transcript } = snapshot;
  switch (event.type) {
    case "item_started":
    case "item_updated":
    case "item_finished":
      return { ...snapshot, revision, transcript: withItem(transcript, event.item) };
    case "item_removed": {
      const left = transcript.filter(({ id }) => id !== event.itemId);
      return { ...snapshot, revision, transcript: left };
    }
    case "run_updated":
      return { ...snapshot, revision, run: event.run };
    case "stats_updated":
      return { ...snapshot, revision, stats: event.stats };
    case "header_updated":
      return { ...snapshot, revision, header: event.header };
    case "delta": {
      const item = transcript.findLast(({ id }) => id === event.itemId);
      if (item?.kind !== "assistant") return snapshot;
      const text = (item[event.field] ?? "") + event.delta;
      return {
        ...snapshot,
        revision,
        transcript: withItem(transcript, { ...item, [event.field]: text }),
      };
    }
    default:
      return assertNever(event, "ui event");
  }
}

/** Replaces the item with the same id, or appends it. It is searched for from the end, where most changes are. */
function withItem(transcript: TranscriptItem[], item: TranscriptItem): TranscriptItem[] {
  const index = transcript.findLastIndex(({ id }) => id === item.id);
  return index < 0 ? [...transcript, item] : transcript.with(index, item);
}
