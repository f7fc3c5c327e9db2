import type {
  AgentInfo,
  ApprovalDecision,
  ApprovalId,
  Attachment,
  FollowupId,
  ItemId,
  ModelCatalog,
  RpcParams,
  RpcResult,
  RunId,
  SessionHeader,
  SessionId,
  Snapshot,
} from "#harness";
import type { AppliesNextTurn } from "../provider.ts";
import type { SessionListener, SessionObserver } from "./live-session.ts";

type IngestCard = Omit<RpcParams<"session/ingest">, "sessionId">;

/**
 * The only writer of agent sessions. An id that is not stored fails with `SessionNotFoundError`, and
 * what a session's state forbids with a `RunStateError`; nothing changes then.
 */
export interface SessionManager {
  /** Tells the host of every change of every session; returns what ends it. */
  observe(observer: SessionObserver): () => void;
  /**
   * Gives the listener a snapshot first, unless nothing at all was sent since revision `from`, then
   * everything that follows, without a gap. Returns what ends it.
   */
  subscribe(
    sessionId: SessionId,
    listener: SessionListener,
    options?: { from?: number },
  ): Promise<() => void>;
  getSnapshot(sessionId: SessionId): Promise<Snapshot>;
  header(sessionId: SessionId): Promise<SessionHeader>;

  providerNames(): string[];
  /** Whether a run, a compaction or its aftermath is going on: closing the library now would cut it. */
  hasActiveTasks(): boolean;
  listAgents(): Promise<AgentInfo[]>;
  models(provider: string): Promise<ModelCatalog>;

  listSessions(query?: RpcParams<"session/list">): RpcResult<"session/list">;
  createSession(input: RpcParams<"session/create">): Promise<SessionHeader>;
  rename(sessionId: SessionId, title: string): Promise<void>;
  archive(sessionId: SessionId): Promise<SessionHeader>;
  unarchive(sessionId: SessionId): Promise<SessionHeader>;
  delete(sessionId: SessionId): Promise<void>;
  /** Null returns to the session's own folder. */
  setCwd(sessionId: SessionId, cwd: string | null): Promise<SessionHeader>;
  setModel(
    sessionId: SessionId,
    model: string | null,
    thinkingOptionId: string | null,
  ): Promise<AppliesNextTurn>;
  setMode(sessionId: SessionId, modeId: string): Promise<AppliesNextTurn>;

  /** Answers when the run has started; it goes on by itself. */
  startRun(
    sessionId: SessionId,
    prompt: string,
    options?: { skill?: string | undefined; attachments?: Attachment[] },
  ): Promise<RunId>;
  steer(sessionId: SessionId, text: string, attachments?: Attachment[]): Promise<void>;
  /** Queues a message for after the running run; without one it starts at once. */
  followup(sessionId: SessionId, text: string, attachments?: Attachment[]): Promise<FollowupId>;
  followupEdit(sessionId: SessionId, followupId: FollowupId, text: string): Promise<void>;
  followupRemove(sessionId: SessionId, followupId: FollowupId): Promise<void>;
  followupSteer(sessionId: SessionId, followupId: FollowupId): Promise<void>;
  /** Ends the run at once, whatever the agent still does. A run that had produced nothing gives its message back. */
  abort(
    sessionId: SessionId,
  ): Promise<{ retractedPrompt: string | null; retractedAttachments: Attachment[] }>;
  decide(sessionId: SessionId, approvalId: ApprovalId, decision: ApprovalDecision): Promise<void>;
  compact(sessionId: SessionId): Promise<void>;

  /** Files that were sent with messages and never taken into memory, the newest first. */
  listUnsavedAttachments(
    query?: RpcParams<"attachments/unsaved">,
  ): Promise<RpcResult<"attachments/unsaved">>;
  /** Adds a card of what was taken into memory. */
  recordIngest(sessionId: SessionId, card: IngestCard): Promise<ItemId>;
  /** The same for files that an agent queued; null when the session is gone. */
  recordAttachmentIngest(notice: AttachmentIngestNotice): Promise<ItemId | null>;
  /** The same for a text that an agent saved. */
  recordMemoryIngest(notice: MemoryIngestNotice): Promise<ItemId | null>;

  /** Stops all agents. Never fails; runs under way are closed when the library opens again. */
  dispose(): Promise<void>;
}

/** Files that an agent queued for the memory. */
export interface AttachmentIngestNotice extends Omit<IngestCard, "origin" | "attachments"> {
  sessionId: string;
  attachments: Omit<IngestCard["attachments"][number], "path">[];
}

/** A text that an agent saved into the memory; "waiting" for a model to read it. */
export interface MemoryIngestNotice {
  sessionId: string;
  sourceId: string;
  title: string;
  status: "waiting" | "done";
}
