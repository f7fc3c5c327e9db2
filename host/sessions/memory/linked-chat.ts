import type { EventBodyInput, RunId, SessionEvent, SessionHeader, SessionId } from "#harness";
import type { AttachmentStore } from "../attachments/attachment-store.ts";
import type { SessionView } from "../view/session-view.ts";

/** What the link to the memory needs of a loaded chat. Its functions answer for the moment of the call. */
export interface LinkedChat {
  readonly id: SessionId;
  readonly events: readonly SessionEvent[];
  readonly view: SessionView;
  readonly attachments: AttachmentStore | null;
  header(): SessionHeader;
  runningRun(): RunId | null;
  isClosed(): boolean;
  record(body: EventBodyInput): void;
  /** Stops the running run, whose answer would rest on what is no longer true. */
  stopStaleRun(): void;
}
