import { setImmediate } from "node:timers/promises";
import {
  asSessionId,
  runsTakenBack,
  type RpcParams,
  type RpcResult,
  type SessionActivity,
  type SessionHeader,
  type SessionListItem,
  type UnsavedAttachment,
} from "#harness";
import { pendingApprovals } from "./approvals.ts";
import type { LiveSession, Sessions } from "./live-session.ts";
import { currentHeader } from "./loading.ts";
import { logged } from "./logged.ts";

const DAY = 86_400_000;

/** One page of the session list, read without opening any session. */
export function listSessions(
  sessions: Sessions,
  { limit = 50, cursor, q, archive = "active" }: RpcParams<"session/list"> = {},
): RpcResult<"session/list"> {
  const stored = sessions.storage.listSessions({ limit, after: positionOf(cursor), q, archive });
  const last = stored.length === limit ? stored.at(-1) : undefined;
  return {
    sessions: stored.map((header) => {
      const live = sessions.loaded.get(header.sessionId);
      return live ? { ...live.header, activity: activityOf(live) } : restingItem(sessions, header);
    }),
    nextCursor: last ? `${last.updatedAt}:${last.sessionId}` : null,
  };
}

/** An unreadable cursor leads to the first page. */
function positionOf(cursor: string | null | undefined) {
  const [, updatedAt, sessionId] = /^([^:]+):(.+)$/s.exec(cursor ?? "") ?? [];
  if (!sessionId || !Number.isFinite(Number(updatedAt))) return undefined;
  return { updatedAt: Number(updatedAt), sessionId: asSessionId(sessionId) };
}

function activityOf(live: LiveSession): SessionActivity {
  const [waiting] = pendingApprovals(live);
  return { status: live.view.run.status, waiting: waiting?.request.kind ?? null };
}

/** Cached, since windows ask for the whole list every few seconds. */
function restingItem(sessions: Sessions, stored: SessionHeader): SessionListItem {
  const { resting, storage } = sessions;
  const known = resting.get(stored.sessionId);
  if (known) return known;
  const status = storage.runStatus(stored.sessionId);
  const item: SessionListItem = {
    ...currentHeader(sessions, stored),
    // Nothing runs in a session that isn't loaded, whatever its log was left with.
    activity: { status: status === "running" ? "interrupted" : status, waiting: null },
  };
  resting.set(stored.sessionId, item);
  return item;
}

/** Files sent with messages and never taken into memory, newest first. */
export async function listUnsavedAttachments(
  sessions: Sessions,
  { sinceDays = 30, limit = 200 }: RpcParams<"attachments/unsaved"> = {},
): Promise<RpcResult<"attachments/unsaved">> {
  const { storage, now } = sessions;
  const since = now() - sinceDays * DAY;
  const unsaved: UnsavedAttachment[] = [];
  for (const header of storage.listSessions()) {
    if (header.updatedAt < since) break;
    if (!storage.getSession(header.sessionId)) continue;
    logged(`the files of session ${header.sessionId} can't be read`, () =>
      unsaved.push(...unsavedIn(sessions, header)),
    );
    // Hundreds of logs take long enough to keep others waiting.
    await setImmediate();
  }
  return { items: unsaved.toSorted((a, b) => b.at - a.at).slice(0, limit) };
}

function unsavedIn(
  { storage }: Sessions,
  { sessionId, title }: SessionHeader,
): UnsavedAttachment[] {
  // A file can be sent twice: its last message counts.
  const sent = new Map<string, UnsavedAttachment>();
  const saved = new Set<string | null>();
  const events = storage.readEvents(sessionId, {
    types: ["message/user", "ingest/recorded", "run/interrupted"],
  });
  const takenBack = runsTakenBack(events);
  for (const event of events) {
    if (event.type === "message/user" && !takenBack.has(event.runId)) {
      for (const attachment of event.attachments) {
        sent.set(attachment.id, { sessionId, sessionTitle: title, attachment, at: event.ts });
      }
    } else if (event.type === "ingest/recorded") {
      for (const { attachmentId, sourceIds } of event.attachments) {
        if (sourceIds.length > 0) saved.add(attachmentId);
      }
    }
  }
  return [...sent.values()].filter(({ attachment }) => !saved.has(attachment.id));
}
