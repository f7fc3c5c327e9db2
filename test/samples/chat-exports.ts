// Exports of chats as the two services write them today, as far as anybody reads them.
import { sampleZip } from "./files.ts";

/** What ChatGPT's own window draws: private characters around a kind and its values. */
export const chatgptMark = (...values: string[]) => `\uE200${values.join("\uE202")}\uE201`;

/** A chat of ChatGPT; the user speaks first. */
export function chatgptChat(id: string, title: string, ...turns: string[]) {
  const mapping = turns.map((text, index) => [
    `${id}-${index}`,
    {
      parent: `${id}-${index - 1}`,
      message: {
        author: { role: index % 2 ? "assistant" : "user" },
        content: { content_type: "text", parts: [text] },
        recipient: "all",
      },
    },
  ]);
  return {
    conversation_id: id,
    title,
    create_time: Date.UTC(2026, 2, 1) / 1000,
    current_node: `${id}-${turns.length - 1}`,
    mapping: Object.fromEntries(mapping),
  };
}

/** The archive that ChatGPT sends, with so many chats in each of its numbered files. */
export function chatgptExport(chats: object[], inEach = 100): Uint8Array {
  const files = Array.from({ length: Math.ceil(chats.length / inEach) }, (_, index) => [
    `conversations-${String(index).padStart(3, "0")}.json`,
    JSON.stringify(chats.slice(index * inEach, (index + 1) * inEach)),
  ]);
  return sampleZip({ "chat.html": "<html></html>", ...Object.fromEntries(files) });
}

/** Stands in an answer of Claude for each use of a tool. */
export const CLAUDE_UNSEEN = "```\nThis block is not supported on your current device yet.\n```";

/** A message of Claude's export. Between two texts of one answer it used a tool. */
export function claudeMessage(sender: "human" | "assistant", ...texts: string[]) {
  const content = texts.flatMap((text, index) => [
    ...(index > 0 ? [{ type: "tool_use" }, { type: "tool_result" }] : []),
    { type: "text", text },
  ]);
  return { sender, text: texts.join(`\n${CLAUDE_UNSEEN}\n`), content, attachments: [] };
}
