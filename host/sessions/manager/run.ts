import { diskFullText } from "#disk";
import {
  asItemId,
  asRunId,
  type EventBody,
  type EventBodyInput,
  type FollowupId,
  type RunId,
} from "#harness";
import { messageOf } from "#text";
import { refusal, SteerTurnEndedError } from "../errors.ts";
import type { ProviderSession, RunRequest } from "../provider.ts";
import { isFolderMissing, makeManagedFolder } from "./folders.ts";
import type { LiveSession, UserMessage } from "./live-session.ts";
import { append, broadcastHeader, broadcastRun, runningRun } from "./log-writer.ts";
import { closeWhenIdle, ensureAgent, resolveAttachment } from "./open-agent.ts";
import { requireQueued, steersQueued } from "./queue.ts";
import { compactionEnd } from "./recovery.ts";
import { crossBoundary } from "./settings.ts";
import { titleFromPrompt } from "./titles.ts";
import { inTurn, requireActive, requireUnblocked } from "./turns.ts";

/** What a run begins with. */
export interface RunMessage extends UserMessage {
  skill?: string | undefined;
  /** How the message left the queue, when it was in it. */
  left?: { followupId: FollowupId; type: "followup/consumed" | "followup/removed" };
}

/**
 * Resolves when the run's start is logged; the run goes on in the background. `read` gives the message and
 * is called again before that: a queued one may have changed meanwhile.
 */
export async function startRun(live: LiveSession, read: () => RunMessage): Promise<RunId> {
  storeEnd(live);
  requireStart(live, read());
  return inTurn(live, async () => {
    requireStart(live, read());
    const agent = await freshAgent(live);
    const message = read();
    requireStart(live, message);
    return begin(live, agent, message);
  });
}

function requireStart(live: LiveSession, message: RunMessage): void {
  requireActive(live);
  requireUnblocked(live);
  if (runningRun(live)) throw refusal("runInProgress");
  requireFolder(live);
  requireContent(message);
  for (const attachment of message.attachments) resolveAttachment(live, attachment);
}

function requireFolder(live: LiveSession): void {
  const { cwd, cwdManaged } = live.header;
  if (cwdManaged) makeManagedFolder(cwd);
  const cwdMissing = isFolderMissing(live.header);
  if (cwdMissing !== live.header.cwdMissing) {
    live.header = { ...live.header, cwdMissing };
    broadcastHeader(live);
  }
  if (cwdMissing) throw refusal("cwdMissing", cwd);
}

export function requireContent({ text, attachments }: UserMessage): void {
  if (text.trim() === "" && attachments.length === 0) throw refusal("emptyMessage");
}

/** The open agent, which knows nothing any more of memories that have changed. */
async function freshAgent(live: LiveSession): Promise<ProviderSession> {
  for (;;) {
    const isStale = live.view.run.memoryStale;
    if (isStale) {
      // A stopped run could still report the thread that is being given up.
      await live.settling;
      requireActive(live);
      crossBoundary(live, "memory-invalidated");
    }
    const agent = await ensureAgent(live);
    if (isStale) await agent.resetThread?.();
    if (!live.view.run.memoryStale) return agent;
  }
}

function begin(live: LiveSession, agent: ProviderSession, message: RunMessage): RunId {
  const { text: prompt, attachments, skill = null, left } = message;
  const { newId } = live.sessions;
  const runId = asRunId(newId());
  const bodies: EventBodyInput[] = [
    {
      type: "run/started",
      runId,
      prompt,
      skill,
      attachments,
      contextGeneration: live.header.contextGeneration,
    },
    { type: "message/user", runId, itemId: asItemId(newId()), text: prompt, skill, attachments },
  ];
  if (left) bodies.unshift({ ...left, runId });
  titleFromPrompt(live, message);
  const resolved = attachments.map((attachment) => resolveAttachment(live, attachment));
  // Whoever hears of the run may stop it at once.
  const abort = new AbortController();
  live.abort = abort;
  append(live, bodies);
  const { signal } = abort;
  void drive(live, agent, { runId, prompt, skill, attachments: resolved, signal });
  return runId;
}

/** Carries a run through the agent and writes its end, unless it was stopped before. */
async function drive(live: LiveSession, agent: ProviderSession, request: RunRequest) {
  const { runId, signal } = request;
  let end: RunEnd = { type: "run/completed", runId };
  const call = callAgent(live, agent, request).catch((error: unknown) => {
    end = {
      type: "run/failed",
      runId,
      error: diskFullText(error) ?? messageOf(error),
    };
  });
  live.settling = call;
  await call;
  if (live.settling === call) live.settling = null;
  if (live.closed) return;
  if (signal.aborted) end = { type: "run/interrupted", runId, reason: "abort" };
  try {
    finishRun(live, end);
  } catch (error) {
    console.error("[harness] the end of a run could not be stored:", error);
    live.unstoredEnd = {
      type: "run/failed",
      runId,
      error: diskFullText(error) ?? messageOf(error),
    };
    broadcastRun(live);
    storeEndLater(live);
  }
  closeWhenIdle(live);
  drain(live);
}

/** Writes the end of a run that could not be stored in its time; throws while it still can't. */
function storeEnd(live: LiveSession): void {
  if (live.unstoredEnd) finishRun(live, live.unstoredEnd);
  live.unstoredEnd = null;
}

/** The pause between two attempts at storing a run's end, in milliseconds. */
const RETRY_MS = 2000;

function storeEndLater(live: LiveSession): void {
  setTimeout(() => {
    if (live.closed) return;
    try {
      storeEnd(live);
      drain(live);
    } catch {
      storeEndLater(live);
    }
  }, RETRY_MS).unref();
}

/** The agent does one thing at a time: a stopped run may still be winding down. */
async function callAgent(live: LiveSession, agent: ProviderSession, request: RunRequest) {
  if (live.settling) await live.settling;
  if (request.signal.aborted) return;
  live.atWork = request.runId;
  try {
    const running = agent.run(request);
    for (const steer of live.view.run.pendingSteers) void handOver(live, agent, steer);
    await running;
  } finally {
    live.atWork = null;
  }
}

/** A steer that came while the agent was busy with a stopped run. If it is refused, it becomes the next message. */
async function handOver(live: LiveSession, agent: ProviderSession, steer: UserMessage) {
  try {
    await agent.steer?.(
      steer.text,
      steer.attachments.map((each) => resolveAttachment(live, each)),
    );
  } catch (error) {
    if (!(error instanceof SteerTurnEndedError))
      console.error("[harness] a steer was refused:", error);
  }
}

type RunEnd = Extract<EventBody, { type: `run/${"completed" | "failed" | "interrupted"}` }>;

/** Writes a run's end once, with all that its end would lose: replies in mid-sentence and undelivered steers. */
export function finishRun(live: LiveSession, end: RunEnd): void {
  if (runningRun(live) !== end.runId) return;
  append(live, [...unfinishedReplies(live), ...compactionEnd(live), end, ...steersQueued(live)]);
  live.streaming.clear();
  live.abort = null;
}

/** What an exit would lose of a running run, whose end is written when the session is next loaded. */
export function unfinishedReplies(live: LiveSession): EventBodyInput[] {
  return [...live.streaming].flatMap(([itemId, { runId, text, reasoning }]) =>
    text.trim() === ""
      ? []
      : [
          {
            type: "message/assistant",
            runId,
            itemId,
            text,
            reasoning: reasoning || null,
            interrupted: true,
          },
        ],
  );
}

/** Starts the next queued message when nothing stands in its way. */
export function drain(live: LiveSession): void {
  if (!canDrain(live)) return;
  startRun(live, () => queuedMessage(live)).catch((error: unknown) => {
    // Another start may have been faster, or the queue was emptied.
    if (canDrain(live)) console.error("[harness] 队列里的 follow-up 起新 run 失败:", error);
  });
}

const canDrain = (live: LiveSession) =>
  !live.closing && !live.header.archivedAt && !runningRun(live) && live.view.run.queued.length > 0;

function queuedMessage(live: LiveSession): RunMessage {
  const { id: followupId, text, attachments } = requireQueued(live);
  return { text, attachments, left: { type: "followup/consumed", followupId } };
}
