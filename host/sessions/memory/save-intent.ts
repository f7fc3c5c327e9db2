import type { IngestTextSource } from "#memory-tools";
import { AFFIRMED_SAVE, looksLikeInstruction, NEGATED_SAVE } from "./instructions.ts";
import { resolveUserText, type UserText } from "./quotation.ts";

/** Why nothing may be saved: the user's own words say so. Null when they don't. */
export function ingestDenied(
  messages: readonly UserText[],
  { source }: { source?: IngestTextSource | undefined },
): string | null {
  const current = messages.at(-1);
  if (!current) return null;
  const quoted = source && messages.find(({ itemId }) => itemId === source.messageId);
  const span = quoted && resolveUserText(messages, source)?.span;
  const intentIn = (message: UserText) =>
    saveIntent(instructionsIn(message.text, message === quoted ? span : undefined));

  let intent = intentIn(current);
  // The latest message decides; where it says nothing, the one that the text comes from.
  if (intent === "none" && quoted && quoted !== current) intent = intentIn(quoted);
  if (typeof intent === "string") return null;
  return `用户在消息里说了「${intent.refused.trim()}」,这次没有沉淀。如果用户确实要保存,先向用户确认;不要换一种方式(text / 别的消息)绕过。`;
}

function saveIntent(instructions: string): "affirmed" | "none" | { refused: string } {
  const [refused] = NEGATED_SAVE.exec(instructions) ?? [];
  const rest = instructions.replace(new RegExp(NEGATED_SAVE, "gi"), " ");
  if (AFFIRMED_SAVE.test(rest)) return "affirmed";
  return refused === undefined ? "none" : { refused };
}

/** The parts of a message that may hold instructions; `span` is the material in it, when that is known. */
function instructionsIn(text: string, span?: readonly [number, number]): string {
  const paragraphs = text
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean);
  if (paragraphs.length <= 1) {
    return text.length <= 400 ? text : `${text.slice(0, 200)}\n${text.slice(-200)}`;
  }
  const isMaterial = (paragraph: string) => {
    const start = text.indexOf(paragraph);
    return span !== undefined && start >= span[0] && start + paragraph.length <= span[1];
  };
  const ends = [...new Set([paragraphs[0]!, paragraphs.at(-1)!])].filter(
    (paragraph) =>
      // An instruction counts even where the model's quotation covers it.
      looksLikeInstruction(paragraph) ||
      (!isMaterial(paragraph) && paragraph.length <= 80 && NEGATED_SAVE.test(paragraph)),
  );
  return [...(span ? [text.slice(0, span[0]), text.slice(span[1])] : []), ...ends].join("\n");
}
