import type { RunId, UiEvent } from "#harness";
import { log, stackOf } from "#platform";
import type { SessionManager } from "#sessions";
import type { NotificationCenter } from "./center.ts";
import type { NotificationInput } from "./store.ts";

type News = Pick<NotificationInput, "kind" | "eventKey">;

/**
 * What an event of a chat notifies of; null for most events, and for a run that the user stopped. Any change of
 * an old chat tells of its last run again, so only those that were seen `underWay` have ended now.
 */
function newsOf(event: UiEvent, profileId: string, underWay: Set<RunId>): News | null {
  if (event.type === "run_updated") {
    const { runId, status } = event.run;
    if (!runId) return null;
    if (status === "running") underWay.add(runId);
    if (status !== "completed" && status !== "failed") return null;
    if (!underWay.delete(runId)) return null;
    const kind = status === "completed" ? "conversation_done" : "conversation_failed";
    return { kind, eventKey: `conversation:${profileId}:${runId}:end` };
  }
  if (event.type !== "item_started" && event.type !== "item_updated") return null;
  const { item } = event;
  if (item.kind !== "approval" || item.status !== "pending") return null;
  const kind = item.request.kind === "question" ? "input_needed" : "approval_needed";
  return { kind, eventKey: `approval:${profileId}:${item.id}` };
}

/** Tells of finished answers and of agents that wait, and forgets deleted chats. Returns what ends it. */
export function observeConversations(
  center: NotificationCenter,
  profileId: string,
  manager: Pick<SessionManager, "observe" | "header">,
): () => void {
  const underWay = new Set<RunId>();
  return manager.observe((notice) => {
    const { sessionId } = notice;
    if (notice.type === "deleted") center.removeTargets(profileId, "conversation", [sessionId]);
    const news = notice.type === "updated" && newsOf(notice.event, profileId, underWay);
    if (!news) return;
    const target = { type: "conversation", sessionId } as const;
    // A chat that is deleted meanwhile has no header, and so raises nothing.
    manager
      .header(sessionId)
      .then(({ title }) =>
        center.push({ ...news, profileId, target, data: title ? { subject: title } : {} }),
      )
      .catch((error: unknown) => log(`对话通知失败:${stackOf(error)}`));
  });
}
