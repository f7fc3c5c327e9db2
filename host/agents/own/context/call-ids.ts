import { asCallId, type CallId, type SessionEvent } from "#harness";

/** Keeps the ids of a session's tool calls unique. */
export class CallIds {
  readonly #used = new Set<string>();
  #seen = 0;

  /** The id that a vendor proposes, unless it is empty or the log knows it already. */
  take(proposed: string, events: readonly SessionEvent[], newId: () => string): CallId {
    for (; this.#seen < events.length; this.#seen++) {
      const event = events[this.#seen]!;
      if (event.type === "tool/call") this.#used.add(event.callId);
    }
    const id = proposed === "" || this.#used.has(proposed) ? newId() : proposed;
    this.#used.add(id);
    return asCallId(id);
  }
}
