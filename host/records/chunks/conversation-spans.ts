import type { Span } from "./chunking.ts";
import { cutBySoftLimit } from "./cut.ts";
import { lineEnd, skipSpace } from "./lines.ts";
import { isKnownSpeaker, speakerPrefix } from "../conversations/speakers.ts";

/** One span per speaker's turn, cut only when it exceeds the hard limit. */
export function* conversationSpans(
  text: string,
  softLimit: number,
  hardLimit: number,
): Generator<Span> {
  for (const turn of conversationTurns(text)) {
    if (turn.end - turn.start <= hardLimit) {
      yield turn;
      continue;
    }
    for (const piece of cutBySoftLimit(text, turn.start, turn.end, softLimit)) {
      yield { ...turn, ...piece, ...(piece.start > turn.start && { continuation: true }) };
    }
  }
}

/**
 * A paragraph that opens with a speaker's label begins a turn; the others go on with the one
 * before. A label that nobody knows counts only when it recurs: "Note: …" is no speaker.
 */
function* conversationTurns(text: string): Generator<Span> {
  const uses = new Map<string, number>();
  for (const { speaker } of paragraphs(text)) {
    if (speaker !== null) uses.set(speaker, (uses.get(speaker) ?? 0) + 1);
  }

  let turn: Span | null = null;
  for (const { start, end, speaker } of paragraphs(text)) {
    const opensTurn = speaker !== null && (isKnownSpeaker(speaker) || (uses.get(speaker) ?? 0) > 1);
    if (turn && !opensTurn) {
      turn.end = end;
      continue;
    }
    if (turn) yield turn;
    turn = { start, end, unit: opensTurn ? "turn" : "header", path: [] };
  }
  if (turn) yield turn;
}

type Paragraph = { start: number; end: number; speaker: string | null };

/** Runs of lines that aren't blank. */
function* paragraphs(text: string): Generator<Paragraph> {
  let current: Paragraph | null = null;
  for (let start = 0; start < text.length;) {
    const end = lineEnd(text, start);
    if (skipSpace(text, start, end) < end) {
      current ??= { start, end, speaker: speakerPrefix(text, start) };
      current.end = end;
    } else if (current) {
      yield current;
      current = null;
    }
    start = end + 1;
  }
  if (current) yield current;
}
