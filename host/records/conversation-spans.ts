import type { Span } from "./chunking.ts";
import { cutBySoftLimit } from "./cut.ts";
import { lineEnd, skipSpace } from "./lines.ts";
import { isKnownSpeaker, speakerPrefix } from "./speakers.ts";

/** One span per speaker's turn, cut only when it exceeds the hard limit. */
export function conversationSpans(text: string, softLimit: number, hardLimit: number): Span[] {
  return conversationTurns(text).flatMap((turn) => {
    if (turn.end - turn.start <= hardLimit) return [turn];
    return [...cutBySoftLimit(text, turn.start, turn.end, softLimit)].map((piece, index): Span => ({
      ...turn,
      ...piece,
      ...(index > 0 && { continuation: true }),
    }));
  });
}

/**
 * A paragraph that opens with a speaker's label begins a turn; the others go on with the one
 * before. A label that nobody knows counts only when it recurs: "Note: …" is no speaker.
 */
function conversationTurns(text: string): Span[] {
  const all = paragraphs(text);
  const uses = new Map<string, number>();
  for (const { speaker } of all) {
    if (speaker !== null) uses.set(speaker, (uses.get(speaker) ?? 0) + 1);
  }

  const turns: Span[] = [];
  for (const { start, end, speaker } of all) {
    const opensTurn = speaker !== null && (isKnownSpeaker(speaker) || (uses.get(speaker) ?? 0) > 1);
    const last = turns.at(-1);
    if (last && !opensTurn) last.end = end;
    else turns.push({ start, end, unit: opensTurn ? "turn" : "header", path: [] });
  }
  return turns;
}

type Paragraph = { start: number; end: number; speaker: string | null };

/** Runs of lines that aren't blank. */
function paragraphs(text: string): Paragraph[] {
  const found: Paragraph[] = [];
  let current: Paragraph | null = null;
  for (let start = 0; start < text.length;) {
    const end = lineEnd(text, start);
    if (skipSpace(text, start, end) === end) {
      current = null;
    } else if (current) {
      current.end = end;
    } else {
      current = { start, end, speaker: speakerPrefix(text, start) };
      found.push(current);
    }
    start = end + 1;
  }
  return found;
}
