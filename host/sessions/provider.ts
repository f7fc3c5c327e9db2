import type { AgentEngine } from "#engine";
import type {
  AgentInfo,
  ApprovalDecision,
  ApprovalId,
  Attachment,
  EventBodyInput,
  ItemId,
  ModeInfo,
  ModelCatalog,
  RunId,
  RuntimeCapabilities,
  SessionEvent,
  SessionHeader,
} from "#harness";
import type { SessionAuth } from "#tools";
import type { ResolvedAttachment } from "./attachments/attachment-notes.ts";

/** The skills that the coding agents on this computer get; one of them is called "/kestrilon:<skill>". */
export const KESTRILON_PLUGIN_NAME = "kestrilon";

export type AgentDetection = Pick<AgentInfo, "name" | "available" | "path" | "version" | "error">;

/** An agent that can carry a user's message to its end; one instance serves all sessions of a library. */
export interface AgentProvider {
  /** "kestrilon", "claude" or "codex". */
  readonly name: string;
  /** Read anew for each use: their labels follow the language of the moment. */
  readonly modes: readonly ModeInfo[];
  /** The mode of a new session when none is asked for. */
  readonly defaultModeId: string;
  detect(): Promise<AgentDetection>;
  capabilities?(): Promise<RuntimeCapabilities>;
  models(): Promise<ModelCatalog>;
  open(context: ProviderOpenContext): Promise<ProviderSession>;
  /** A one-shot engine for organising records, when the agent lends itself to it. */
  engine?(request: EngineRequest): AgentEngine;
}

export interface EngineRequest {
  model: string;
  effort: string | null;
  /** The folder that the agent runs in; created when it is missing. */
  cwd: string;
}

/** What an agent gets of the one session that it is opened for. */
export interface ProviderOpenContext {
  /** As it was at opening. */
  readonly header: SessionHeader;
  currentHeader(): SessionHeader;
  readonly sink: SessionSink;
  /** How the memory tools recognise the session: by the token over HTTP, by `auth` in this process. */
  readonly memory: { readonly token: string; readonly auth: SessionAuth };
  /** The whole log as it stands now. It grows with the session: don't change it. */
  events(): readonly SessionEvent[];
  /** Throws a `RunStateError` when there is no attachment store. */
  resolveAttachment(attachment: Attachment): ResolvedAttachment;
}

export interface RunRequest {
  runId: RunId;
  /** May be empty when there are attachments. */
  prompt: string;
  skill: string | null;
  attachments: ResolvedAttachment[];
  signal: AbortSignal;
}

export interface AppliesNextTurn {
  /** The run in progress keeps the old setting. */
  appliesNextTurn: boolean;
}

/**
 * An agent at work on one session. `run` and `compact` are never called while one of them is still
 * going on, even when the run before was already stopped.
 */
export interface ProviderSession {
  /**
   * Settles when the run's work is over; the message of a failure becomes the run's error. Once the
   * signal fires it stops promptly: what it writes while the signal is firing comes before the run's end.
   */
  run(request: RunRequest): Promise<void>;
  /**
   * Hands more of the user's text to the run in progress, and emits `steer` when the model gets it.
   * Fails with `SteerTurnEndedError` when the turn ended before.
   */
  steer?(text: string, attachments: ResolvedAttachment[]): Promise<void>;
  /** Reports through `compaction/started` and `compaction/completed` with run id null. */
  compact?(): Promise<void>;
  /** Answers an approval that this session asked for; fails when it is not pending. */
  decide(approvalId: ApprovalId, decision: ApprovalDecision): Promise<void>;
  setMode?(modeId: string): Promise<AppliesNextTurn>;
  setModel?(model: string | null, thinkingOptionId: string | null): Promise<AppliesNextTurn>;
  /** Forgets the agent's own thread: the next run starts a new one. */
  resetThread?(): Promise<void>;
  /** Stops child processes and releases everything; nothing is called afterwards. */
  dispose(): Promise<void>;
}

/**
 * How an agent tells what happens. It never writes a run's start or end, and its events carry the id
 * of their run. Call, start and result of a tool share one item id and one call id; the pieces of a
 * reply and the `message/assistant` that ends it share one item id.
 */
export interface SessionSink {
  /**
   * Stores an event. What comes too late, or is answered without the user, is not stored: the event
   * returned then has `seq` 0. Throws when the body is not valid.
   */
  emit(body: EventBodyInput): SessionEvent;
  /** Shows a piece of a reply at once; only the finished reply is stored. */
  delta(itemId: ItemId, field: "text" | "reasoning", text: string): void;
  /** Keeps the agent's own name for the conversation, by which it resumes it. */
  setExternalRef(externalRef: string): void;
  /** The agent changed its mode by itself. */
  setModeId(modeId: string): void;
}
