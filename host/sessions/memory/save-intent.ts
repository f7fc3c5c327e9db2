import type { IngestTextSource } from "#memory-tools";
import { FORBIDDEN, WANTED } from "./instructions.ts";
import type { UserText } from "./quotation.ts";

/**
 * Why nothing may be saved: the user's own words say so. Null when they don't. `asked`: what the user had said when
 * saving was last refused and the agent was told to ask. What the user answers, in whatever words, is for the agent to
 * understand.
 */
export function ingestDenied(
  messages: readonly UserText[],
  { source }: { source?: IngestTextSource | undefined },
  asked: readonly UserText[] = [],
): string | null {
  const current = messages.at(-1);
  if (!current) return null;
  const quoted = messages.find(({ itemId }) => itemId === source?.messageId);
  const isAnswered = quoted && asked.includes(quoted) && !asked.includes(current);
  let intent = saveIntent(current);
  // The latest message decides; where it says nothing, the one that the text comes from.
  if (intent === "none" && quoted && !isAnswered) intent = saveIntent(quoted);
  if (typeof intent === "string") return null;
  return `用户在消息里说了「${intent.refused.trim()}」,这次没有沉淀。如果用户确实要保存,先向用户确认;不要换一种方式(text / 别的消息)绕过。确认时说明要存的是哪段内容,问用户现在是否要存;用户答应后,用同样的参数再调用一次。`;
}

function saveIntent({ text }: UserText): "wanted" | "none" | { refused: string } {
  const instructions = endsOf(text);
  const [refused] = instructions.match(FORBIDDEN) ?? [];
  if (WANTED.test(instructions.replace(FORBIDDEN, "-"))) return "wanted";
  return refused === undefined ? "none" : { refused };
}

/** People say what shall be done with a text before or after it. */
function endsOf(text: string): string {
  const paragraphs = text.trim().split(/\n\s*\n/);
  return `${paragraphs[0]!.slice(0, 200)}\n${paragraphs.at(-1)!.slice(-200)}`;
}
