import type { Message } from "#models";

/**
 * Tells the model the date beside the user's latest words. Everything before stays the same from day to
 * day, and so does the vendor's cache of it.
 */
export function withToday(messages: readonly Message[], date: string): Message[] {
  const last = messages.findLastIndex(({ role }) => role === "user");
  const note = { type: "text" as const, text: `（系统时间参考:${date};非用户输入）` };
  return messages.map((message, index) => {
    if (index !== last || message.role !== "user") return message;
    const { content } = message;
    const parts =
      typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
    return { ...message, content: [...parts, note] };
  });
}
