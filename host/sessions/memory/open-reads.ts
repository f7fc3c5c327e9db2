import type { CallId, SessionEvent } from "#harness";
import type { MemoryChangedEvent } from "#memory";
import { readsMemory } from "./memory-refs.ts";

export interface LibraryChange {
  event: MemoryChangedEvent;
  /** An earlier change was missed. */
  hasGap: boolean;
}

/**
 * Library changes that come after a tool has read and before its result is logged. Results are logged in the
 * order of the calls, so one may wait for others.
 */
export class OpenReads {
  /** Each call, with the number of changes that came before it. */
  readonly #begun = new Map<CallId, number>();
  #changes: LibraryChange[] = [];

  changed(change: LibraryChange): void {
    if (this.#begun.size > 0) this.#changes.push(change);
  }

  /** Follows the log; returns the changes that a result which is recorded now doesn't show. */
  follow(event: SessionEvent): LibraryChange[] {
    switch (event.type) {
      case "tool/call":
        if (readsMemory(event.name)) this.#begun.set(event.callId, this.#changes.length);
        return [];
      case "tool/started":
        // The call may have waited for its turn.
        if (this.#begun.has(event.callId)) this.#begun.set(event.callId, this.#changes.length);
        return [];
      case "tool/result":
        return this.#end(event.callId, event.memoryRefs?.revision ?? Infinity);
      case "run/completed":
      case "run/failed":
      case "run/interrupted":
        this.#begun.clear();
        this.#changes = [];
        return [];
      default:
        return [];
    }
  }

  #end(callId: CallId, revision: number): LibraryChange[] {
    const since = this.#changes.slice(this.#begun.get(callId) ?? this.#changes.length);
    this.#begun.delete(callId);
    if (this.#begun.size === 0) this.#changes = [];
    return since.filter(({ event }) => event.revision > revision);
  }
}
