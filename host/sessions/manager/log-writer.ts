import type {
  EventBodyInput,
  RunId,
  RunState,
  SessionEvent,
  SessionHeader,
  Snapshot,
  TranscriptItem,
  UiEvent,
} from "#harness";
import { fold, type ViewChanges } from "../view/session-view.ts";
import { movesSession, SessionNotFoundError } from "../log/storage.ts";
import type { RunEndEvent } from "../memory/session-memory.ts";
import type { LiveSession, SessionListener, SessionNotice, Sessions } from "./live-session.ts";
import { logged } from "./logged.ts";

/** Stores events, brings the view up to date and tells everyone: the one way into a session's log. */
export function append(live: LiveSession, bodies: readonly EventBodyInput[]): SessionEvent[] {
  if (live.closed) throw new SessionNotFoundError(live.id);
  const { storage, now } = live.sessions;
  const running = runningRun(live);
  const stored = storage.append(live.id, bodies, now());
  // Listeners may append in their turn: they hear of nothing before the whole batch is folded.
  const news = stored.flatMap((event) => newsOf(live, event, take(live, event)));
  if (news.length > 0) live.completeSince = revisionOf(live);
  send(live, news);
  live.memory.recorded();
  const end = stored.filter(isRunEnd).find(({ runId }) => runId === running);
  if (end) live.memory.runEnded(end);
  return stored;
}

export const runningRun = ({ view: { run } }: LiveSession): RunId | null =>
  run.status === "running" ? run.runId : null;

/** Brings the session to where it stands after an event of its log. */
export function take(live: LiveSession, event: SessionEvent): ViewChanges {
  const softOnly = live.view.run.softOnlyAllowed;
  const changes = fold(live.view, event);
  live.events.push(event);
  live.memory.fold(event, softOnly);
  if (movesSession(event)) live.header = { ...live.header, updatedAt: event.ts };
  return changes;
}

const isRunEnd = (event: SessionEvent): event is RunEndEvent =>
  event.type === "run/completed" || event.type === "run/failed" || event.type === "run/interrupted";

function newsOf(live: LiveSession, { seq: revision }: SessionEvent, changes: ViewChanges) {
  const news: UiEvent[] = changes.removed.map((itemId) => ({
    type: "item_removed",
    revision,
    itemId,
  }));
  for (const { item, isNew } of changes.items) {
    const finished = isFinished(item);
    if (finished) live.streaming.delete(item.id);
    const type = finished ? "item_finished" : isNew ? "item_started" : "item_updated";
    news.push({ type, revision, item });
  }
  if (changes.run) news.push({ type: "run_updated", revision, run: runView(live) });
  if (changes.stats) news.push({ type: "stats_updated", revision, stats: live.view.stats });
  return news;
}

const OPEN_STATUSES = ["streaming", "running", "awaiting_approval", "pending"];
const isFinished = (item: TranscriptItem) =>
  !("status" in item && OPEN_STATUSES.includes(item.status));

/** Changes what is known of a session beside its log. */
export function updateHeader(live: LiveSession, patch: Partial<SessionHeader>): void {
  const now = live.sessions.now();
  live.sessions.storage.updateSession(live.id, patch, now);
  live.header = { ...live.header, ...patch, updatedAt: now };
}

export function broadcastHeader(live: LiveSession): void {
  sendUnstored(live, { type: "header_updated", revision: revisionOf(live), header: live.header });
}

/** For a change of the run that the log doesn't hold. */
export function broadcastRun(live: LiveSession): void {
  sendUnstored(live, { type: "run_updated", revision: revisionOf(live), run: runView(live) });
}

/** Sends a change that the log doesn't hold. A window that missed it can't tell by its revision and needs a snapshot. */
export function sendUnstored(live: LiveSession, event: UiEvent): void {
  live.completeSince = Infinity;
  send(live, [event]);
}

function send(live: LiveSession, news: UiEvent[]): void {
  if (news.length === 0) return;
  live.outbox.push(news);
  // Called by a listener: the loop that is telling the listeners sends this next.
  if (live.outbox.length > 1) return;
  for (let next = live.outbox[0]; next; next = live.outbox[0]) {
    deliver(live, next);
    live.outbox.shift();
  }
}

function deliver({ id: sessionId, sessions, listeners }: LiveSession, news: readonly UiEvent[]) {
  for (const event of news) notify(sessions, { type: "updated", sessionId, event });
  for (const listener of listeners) logged("listener threw", () => listener(news));
}

export function notify({ observers }: Sessions, notice: SessionNotice): void {
  for (const observer of observers) logged("session observer failed", () => observer(notice));
}

/** The position of the last event in the log. */
export const revisionOf = (live: LiveSession): number => live.events.at(-1)?.seq ?? 0;

function runView(live: LiveSession): RunState {
  const { run } = live.view;
  const end = live.unstoredEnd;
  return end && end.runId === runningRun(live)
    ? { ...run, status: "failed", error: end.error }
    : run;
}

export function snapshotOf(live: LiveSession): Snapshot {
  return {
    sessionId: live.id,
    revision: revisionOf(live),
    header: live.header,
    transcript: live.view.transcript.items().map((item) => withStreamedText(live, item)),
    run: runView(live),
    stats: live.view.stats,
  };
}

function withStreamedText(live: LiveSession, item: TranscriptItem): TranscriptItem {
  const reply = live.streaming.get(item.id);
  if (!reply || item.kind !== "assistant") return item;
  return { ...item, text: reply.text, reasoning: reply.reasoning || null, status: "streaming" };
}

/** A snapshot comes first, unless nothing was sent since revision `from`; then everything that follows it. */
export function subscribe(
  live: LiveSession,
  listener: SessionListener,
  { from }: { from?: number | undefined } = {},
): () => void {
  const hasSeenAll = from !== undefined && from >= live.completeSince && from <= revisionOf(live);
  if (!hasSeenAll) listener([{ type: "snapshot", snapshot: snapshotOf(live) }]);
  live.listeners.add(listener);
  return () => live.listeners.delete(listener);
}
