import { useCallback, useSyncExternalStore } from "react";
import { RPC_ERROR, type SessionHeader, type Snapshot, type UiEvent } from "#harness";
import { HarnessRpcError, SnapshotStore } from "./harness/index.ts";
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
  /** The newest header from a call's answer. Older ones that the stream still delivers don't replace it. */
  #confirmed: SessionHeader | null = null;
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
      onOpen: () => isLive && this.#show({ error: null }),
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
      this.end();
    };
  }

  end(): void {
    this.#stop();
    if (followed.get(this.#sessionId) === this) followed.delete(this.#sessionId);
  }

  confirm(header: SessionHeader): void {
    if (header.sessionId !== this.#sessionId || this.#isBehind(header)) return;
    this.#confirmed = header;
    const revision = this.#store.snapshot?.revision;
    if (revision === undefined) return;
    this.#store.apply({ type: "header_updated", revision, header });
    this.#show({ snapshot: this.#store.snapshot });
  }

  #isBehind({ updatedAt }: SessionHeader): boolean {
    return this.#confirmed !== null && updatedAt < this.#confirmed.updatedAt;
  }

  #protectedHeader(header: SessionHeader): SessionHeader {
    const confirmed = this.#confirmed;
    if (!confirmed) return header;
    const { updatedAt, cwdMissing } = header;
    if (updatedAt < confirmed.updatedAt) return confirmed;
    // A missing folder is no change to the chat, so `updatedAt` may be the same.
    this.#confirmed = updatedAt > confirmed.updatedAt ? header : { ...confirmed, cwdMissing };
    return this.#confirmed;
  }

  #take(event: UiEvent): void {
    const held = this.#store.snapshot?.revision ?? -1;
    if (event.type === "snapshot") {
      const { snapshot } = event;
      const { sessionId, revision, header } = snapshot;
      if (sessionId !== this.#sessionId || revision < held) return;
      if (revision === held && this.#isBehind(header)) return;
      event = { ...event, snapshot: { ...snapshot, header: this.#protectedHeader(header) } };
    } else if (event.type === "header_updated") {
      if (event.header.sessionId !== this.#sessionId || event.revision < held) return;
      event = { ...event, header: this.#protectedHeader(event.header) };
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

/** The chat was deleted, and the user has come back to its address. */
export const isSessionGone = ({ snapshot, error }: SessionView): boolean =>
  !snapshot && error instanceof HarnessRpcError && error.code === RPC_ERROR.SESSION_NOT_FOUND;

/** Connects again at once; what is shown stays. */
export function retryAgentSession(sessionId: string): void {
  followed.get(sessionId)?.connect();
}

/** Shows the header that a call has answered in every view of the chat, ahead of its stream. */
export function applyAgentSessionHeader(sessionId: string, header: SessionHeader): void {
  followed.get(sessionId)?.confirm(header);
}

/** Ends all streams: their library has been closed. */
export function endFollowedSessions(): void {
  for (const session of followed.values()) session.end();
}
