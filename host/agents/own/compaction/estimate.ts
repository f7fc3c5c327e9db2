import type { SessionEvent } from "#harness";
import type { Message } from "#models";
import type { ContextEntry } from "../context/derive-entries.ts";

const CHARACTERS_PER_TOKEN = 4;
/** The number of characters that an image counts as. */
const IMAGE_WEIGHT = 4800;

export const estimateTextTokens = (length: number): number =>
  Math.ceil(length / CHARACTERS_PER_TOKEN);

export function estimateMessageTokens({ content }: Message): number {
  if (typeof content === "string") return estimateTextTokens(content.length);
  let length = 0;
  for (const part of content) {
    if (part.type === "text") length += part.text.length;
    else if (part.type === "thinking") length += part.thinking.length;
    else if (part.type !== "toolCall") length += IMAGE_WEIGHT;
    else length += part.name.length + (JSON.stringify(part.arguments)?.length ?? 0);
  }
  return estimateTextTokens(length);
}

export const estimateEntries = (entries: readonly ContextEntry[]): number =>
  entries.reduce((sum, { message }) => sum + estimateMessageTokens(message), 0);

/**
 * The size of the context: what the vendor counted at the last call, and an estimate of what has
 * come since. Without such a count, or after a compaction, all of it is estimated.
 */
export function estimateContextTokens(
  events: readonly SessionEvent[],
  entries: readonly ContextEntry[],
): number {
  const last = events.findLast((event) => {
    // Some endpoints report no usage, which arrives as zeros.
    if (event.type === "usage") return event.inputTokens + event.outputTokens > 0;
    return event.type === "compaction/completed" && (event.summary || event.prunedCallIds?.length);
  });
  if (last?.type !== "usage") return estimateEntries(entries);
  const since = entries.slice(entries.findLastIndex(({ seq }) => seq < last.seq) + 1);
  return last.inputTokens + last.outputTokens + estimateEntries(since);
}
