import { useCallback, useSyncExternalStore } from "react";
import type { Snapshot, UiEvent } from "#harness";
import { SnapshotStore } from "./harness/index.ts";
import { harness } from "./server-info.ts";

interface SessionView {
  snapshot: Snapshot | null;
  /** Why nothing new arrives at the moment; the stream keeps trying by itself. */
  error: unknown;
}

const nothing: SessionView = { snapshot: null, error: null };
const followed = new Map<string, FollowedSession>();

/** One stream and one live copy of a chat, however many screens show it. */
class FollowedSession {
  readonly #sessionId: string;
  readonly #store = new SnapshotStore();
  readonly #listeners = new Set<() => void>();
  #stop = () => {};
  view = nothing;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
    this.connect();
  }

  connect(): void {
    this.#stop();
    this.#show({ error: null });
    let isLive = true;
    const stop = harness.subscribe(this.#sessionId, {
      onEvent: (event) => isLive && this.#take(event),
      onError: (error) => isLive && this.#show({ error }),
    });
    this.#stop = () => {
      isLive = false;
      stop();
    };
  }

  /** The last listener to leave ends the stream. */
  listen(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size) return;
      this.#stop();
      followed.delete(this.#sessionId);
    };
  }

  #take(event: UiEvent): void {
    if (event.type === "snapshot") {
      const { sessionId, revision } = event.snapshot;
      const held = this.#store.snapshot;
      if (sessionId !== this.#sessionId || (held && revision < held.revision)) return;
    }
    this.#store.apply(event);
    this.#show({ snapshot: this.#store.snapshot, error: null });
  }

  #show(change: Partial<SessionView>): void {
    const next = { ...this.view, ...change };
    if (next.snapshot === this.view.snapshot && next.error === this.view.error) return;
    this.view = next;
    for (const listener of this.#listeners) listener();
  }
}

/**
 * The chat as it stands now, followed while the component is shown. A second view of a chat begins
 * with what the first one has. Without an id there is nothing to follow.
 */
export function useAgentSession(sessionId: string | null): SessionView {
  const subscribe = useCallback(
    (listener: () => void) => {
      if (sessionId === null) return () => {};
      let session = followed.get(sessionId);
      if (!session) followed.set(sessionId, (session = new FollowedSession(sessionId)));
      return session.listen(listener);
    },
    [sessionId],
  );
  return useSyncExternalStore(subscribe, () =>
    sessionId === null ? nothing : (followed.get(sessionId)?.view ?? nothing),
  );
}

/** Connects again at once; what is shown stays. */
export function retryAgentSession(sessionId: string): void {
  followed.get(sessionId)?.connect();
}
