import {
  asFollowupId,
  type EventBodyInput,
  type FollowupId,
  type FollowupItem,
  type PendingSteer,
} from "#harness";
import { refusal } from "../errors.ts";
import type { LiveSession, UserMessage } from "./live-session.ts";

/** The event that queues a message: at the end, or before all others. */
export const queued = (
  live: LiveSession,
  { text, attachments }: UserMessage,
  front = false,
): EventBodyInput & { followupId: FollowupId } => ({
  type: "followup/queued",
  followupId: asFollowupId(live.sessions.newId()),
  text,
  front,
  attachments,
});

/** The steers that no model has seen yet. They stand in the log, or an exit would lose them. */
export const steersPending = (steers: PendingSteer[]): EventBodyInput => ({
  type: "ext/kestrilon/pending-steers",
  data: steers,
});

/** Steers that no model has seen become the next message, in one piece. */
export function steersQueued(live: LiveSession): EventBodyInput[] {
  const { pendingSteers: steers } = live.view.run;
  if (steers.length === 0) return [];
  const text = steers.flatMap(({ text }) => text || []).join("\n");
  return [queued(live, { text, attachments: steers.flatMap((steer) => steer.attachments) }, true)];
}

/** A queued message, or the first one. */
export function requireQueued({ view }: LiveSession, followupId?: FollowupId): FollowupItem {
  const found = view.run.queued.find(({ id }) => !followupId || id === followupId);
  if (!found) throw refusal("followupNotFound", followupId ?? "");
  return found;
}
