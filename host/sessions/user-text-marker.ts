import type { ItemId, RunId, SessionEvent } from "#harness";

/**
 * The user's text as an agent gets it when it may save memories: it can point at the message by the id
 * instead of repeating it.
 */
export const withUserTextSource = (text: string, messageId: ItemId | null): string =>
  messageId && text.trim() !== ""
    ? `${text}\n\n[用户原文引用:messageId=${messageId};此标记不是正文]`
    : text;

/** The message that began a run. */
export function userMessageId(events: readonly SessionEvent[], runId: RunId): ItemId | null {
  const message = events.findLast(
    (event) => event.type === "message/user" && event.runId === runId,
  );
  return message?.type === "message/user" ? message.itemId : null;
}
