import type { AssistantMessage } from "#models";

// Some servers leave a model's thoughts between marks at the head of its text.
const OPENING = "<think>";
const CLOSING = "</think>";

type Part = AssistantMessage["content"][number];

/**
 * Takes a text that comes in pieces and tells its thoughts from its answer. What may be the beginning of a mark
 * waits for the next piece.
 */
export function sortPieces(tell: (kind: "reasoning" | "text", piece: string) => void) {
  let untold = "";
  let mark: string | null = OPENING;
  return (piece: string): void => {
    untold += piece;
    if (mark === OPENING) {
      untold = untold.trimStart();
      if (OPENING.startsWith(untold)) return;
      mark = untold.startsWith(OPENING) ? CLOSING : null;
      if (mark) untold = untold.slice(OPENING.length);
    }
    if (mark) {
      const end = untold.search(/<(?:\/think>|[/a-z]{0,6}$)/);
      const thought = end < 0 ? untold : untold.slice(0, end);
      if (thought) tell("reasoning", thought);
      untold = untold.slice(thought.length);
      if (!untold.startsWith(CLOSING)) return;
      untold = untold.slice(CLOSING.length);
      mark = null;
    }
    if (untold) tell("text", untold);
    untold = "";
  };
}

/**
 * The thoughts and the answer of a reply's text. In a whole reply without the closing mark the answer is somewhere
 * behind the opening one, so all of it stays.
 */
export function thoughtsApart(part: Part, isCutOff: boolean): Part | Part[] {
  const found = part.type === "text" && /^\s*<think>(.*?)(<\/think>\s*|$)/s.exec(part.text);
  if (!found || !(found[2] || isCutOff)) return part;
  const [marked, thinking = ""] = found;
  return [
    { type: "thinking", thinking: thinking.trim() },
    { ...part, text: part.text.slice(marked.length) },
  ];
}
