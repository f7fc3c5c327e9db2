import { randomUUID } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import {
  asSessionId,
  type AgentInfo,
  type ApprovalDecision,
  type ApprovalId,
  type Attachment,
  type FollowupId,
  type ItemId,
  type ModelCatalog,
  type RpcParams,
  type RpcResult,
  type RunId,
  type SessionHeader,
  type SessionId,
  type Snapshot,
} from "#harness";
import type { MemoryChangedEvent } from "#memory";
import type { SessionResolver } from "#tools";
import type { AppliesNextTurn } from "../provider.ts";
import { MemoryLink, type MemoryAnswerObserver } from "../memory/session-memory.ts";
import { listAgents, requireProvider } from "./agents.ts";
import { decide } from "./approvals.ts";
import { archive, unarchive } from "./archive.ts";
import { setCwd } from "./change-folder.ts";
import { deleteSession, dispose, finishDeletion } from "./closing.ts";
import { compact } from "./compaction.ts";
import { createSession } from "./creation.ts";
import {
  attachmentCard,
  memoryCard,
  recordIngest,
  type AttachmentIngestNotice,
  type IngestCard,
  type MemoryIngestNotice,
} from "./ingest-cards.ts";
import { listSessions, listUnsavedAttachments } from "./listing.ts";
import type {
  LiveSession,
  SessionListener,
  SessionManagerOptions,
  SessionObserver,
  Sessions,
} from "./live-session.ts";
import { load } from "./loading.ts";
import { snapshotOf, subscribe } from "./log-writer.ts";
import { abort, followup, followupEdit, followupRemove, followupSteer, steer } from "./messages.ts";
import { isAtWork } from "./open-agent.ts";
import { startRun } from "./run.ts";
import { setMode, setModel, setSoftOnly } from "./settings.ts";
import { rename } from "./titles.ts";

interface RunOptions {
  skill?: string | undefined;
  attachments?: Attachment[];
}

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
    options?: { from?: number | undefined },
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
  setSoftOnly(sessionId: SessionId, allowed: boolean): Promise<void>;

  /** Answers when the run has started; it goes on by itself. */
  startRun(sessionId: SessionId, prompt: string, options?: RunOptions): Promise<RunId>;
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

  /** By this the memory tools recognise a session; null for a token of no loaded one. */
  readonly resolveMemoryToken: SessionResolver;
  /** Stops the sessions that answer from memories which this has changed. */
  readonly onMemoryChanged: (event: MemoryChangedEvent) => void;
  /** Who hears, at the end of every run, what it answered and which memories it had read. */
  setMemoryAnswerObserver(observer: MemoryAnswerObserver | null): void;

  /** Stops all agents. Never fails; runs under way are closed when the library opens again. */
  dispose(): Promise<void>;
}

/**
 * Opens the sessions of a library. Runs that an exit had cut short are closed first; every other session
 * is read when it is needed.
 */
export async function createSessionManager(
  options: SessionManagerOptions,
): Promise<SessionManager> {
  const memory = new MemoryLink();
  const sessions: Sessions = {
    now: Date.now,
    newId: randomUUID,
    idleTimeoutMs: 600_000,
    taskBlockReason: () => null,
    approvalDetail: () => undefined,
    ...options,
    attachments: options.attachments ?? null,
    providers: new Map(options.providers.map((provider) => [provider.name, provider])),
    loaded: new Map(),
    loading: new Map(),
    resting: new Map(),
    observers: new Set(),
    openMemory: memory.open,
    closing: false,
  };
  // The start doesn't wait for it: another program may hold a file of theirs.
  const finishing = finishDeletions(sessions, sessions.storage.deletedSessions());
  await finishCutWork(sessions);

  /** The operation of one session, which is loaded for it. */
  const on =
    <Args extends unknown[], Result>(work: (live: LiveSession, ...args: Args) => Result) =>
    async (sessionId: SessionId, ...args: Args): Promise<Awaited<Result>> =>
      await work(await load(sessions, sessionId), ...args);

  const recordNotice = async (sessionId: string, card: IngestCard) => {
    const id = asSessionId(sessionId);
    return sessions.storage.getSession(id) ? manager.recordIngest(id, card) : null;
  };

  const manager: SessionManager = {
    observe(observer) {
      sessions.observers.add(observer);
      return () => sessions.observers.delete(observer);
    },
    subscribe: on(subscribe),
    getSnapshot: on(snapshotOf),
    header: on(({ header }) => header),

    providerNames: () => [...sessions.providers.keys()],
    hasActiveTasks: () => [...sessions.loaded.values()].some(isAtWork),
    listAgents: () => listAgents(sessions),
    models: (provider) => requireProvider(sessions, provider).models(),

    listSessions: (query) => listSessions(sessions, query),
    createSession: (input) => createSession(sessions, input),
    rename: on(rename),
    archive: on(archive),
    unarchive: on(unarchive),
    async delete(sessionId) {
      await deleteSession(sessions, sessionId);
      memory.forget(sessionId);
    },
    setCwd: on(setCwd),
    setModel: on(setModel),
    setMode: on(setMode),
    setSoftOnly: on(setSoftOnly),

    startRun: on((live, text: string, { skill, attachments = [] }: RunOptions = {}) =>
      startRun(live, () => ({ text, skill, attachments })),
    ),
    steer: on((live, text: string, attachments: Attachment[] = []) =>
      steer(live, { text, attachments }),
    ),
    followup: on((live, text: string, attachments: Attachment[] = []) =>
      followup(live, { text, attachments }),
    ),
    followupEdit: on(followupEdit),
    followupRemove: on(followupRemove),
    followupSteer: on(followupSteer),
    abort: on((live) => abort(live)),
    decide: on(decide),
    compact: on(compact),

    listUnsavedAttachments: (query) => listUnsavedAttachments(sessions, query),
    recordIngest: on(recordIngest),
    recordAttachmentIngest: (notice) => recordNotice(notice.sessionId, attachmentCard(notice)),
    recordMemoryIngest: (notice) => recordNotice(notice.sessionId, memoryCard(notice)),

    resolveMemoryToken: memory.resolveMemoryToken,
    onMemoryChanged: memory.onMemoryChanged,
    setMemoryAnswerObserver: (observer) => memory.setMemoryAnswerObserver(observer),

    async dispose() {
      await dispose(sessions);
      // A restore may put a deleted chat's files back into their places.
      await finishing;
    },
  };
  return manager;
}

async function finishDeletions(sessions: Sessions, left: SessionId[]): Promise<void> {
  for (const deleted of left) {
    if (sessions.closing) return;
    await finishDeletion(sessions, deleted).catch((error: unknown) =>
      console.error(`[harness] session ${deleted} could not be removed:`, error),
    );
  }
}

/**
 * Ends what an exit cut short. A session whose log cannot be read stays as it is, and keeps no other from
 * opening.
 */
async function finishCutWork(sessions: Sessions): Promise<void> {
  const { storage } = sessions;
  for (const [index, { sessionId }] of storage.listSessions().entries()) {
    const isCut = storage.runStatus(sessionId) === "running";
    // The library's other work goes on meanwhile.
    if (isCut || index % 100 === 99) await setImmediate();
    if (!isCut) continue;
    await load(sessions, sessionId).catch((error: unknown) =>
      console.error(`[harness] session ${sessionId} could not be recovered:`, error),
    );
  }
}
