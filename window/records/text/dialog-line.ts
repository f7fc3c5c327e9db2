import type { SourceChunk } from "#api";
import { isConversationHeader, USER_SPEAKER } from "#window/lib";

/** One turn of a conversation. Time and speaker are empty when they are unknown. */
export interface DialogLine {
  time: string;
  speaker: string;
  text: string;
}

/** The ways in which transcripts begin a turn; the first that fits decides. */
const FORMS = [
  // [12:05] Host: welcome
  /^\[?(?<time>\d{1,2}:\d{2})\]?\s*(?<speaker>.{1,16}?)\s*[:：]\s*/,
  // Host 12:05 welcome
  /^(?<speaker>(?:(?![:：]).){1,16}?)\s+(?<time>\d{1,2}:\d{2})\s+/,
  // **Host**: welcome
  /^\*\*(?<speaker>.{1,16}?)\*\*\s*[:：]\s*/,
  // Host: welcome
  /^(?!https?\s*[:：])(?<speaker>[^:：\n]{1,16}?)\s*[:：]\s*/i,
];

/** A place in a recording: "02:05", and from one hour on "1:02:05". */
function recordingClock(offsetMs: number): string {
  const total = Math.floor(offsetMs / 1000);
  const hours = Math.floor(total / 3600);
  const parts = [Math.floor(total / 60) % 60, total % 60];
  const clock = parts.map((part) => String(part).padStart(2, "0")).join(":");
  return hours > 0 ? `${hours}:${clock}` : clock;
}

/** The time is the one in the line, or the place in the recording; when a turn was stored says nothing of it. */
export function parseDialogLine(content: string, offsetMs: number | null = null): DialogLine {
  const line = content.trim();
  // A title or a time in it may hold a colon, which is no speaker's.
  if (isConversationHeader(line)) return { time: "", speaker: "", text: line };
  const head = FORMS.map((form) => form.exec(line)).find(Boolean);
  const { time, speaker = "" } = head?.groups ?? {};
  return {
    time: time ?? (offsetMs === null ? "" : recordingClock(offsetMs)),
    speaker: speaker.trim(),
    text: line.slice(head?.[0].length),
  };
}

type TurnText = Pick<SourceChunk, "chunkId" | "content" | "redacted" | "offsetMs">;

/** The turns of a stored conversation; a long one lies in several chunks. */
export function turnsOf(chunks: readonly SourceChunk[]): TurnText[] {
  const turns: TurnText[] = [];
  for (const { chunkId, content, redacted, offsetMs, continuesTurn } of chunks) {
    const last = turns.at(-1);
    if (continuesTurn && last) {
      last.content += content;
      last.redacted ||= redacted;
    } else turns.push({ chunkId, content, redacted, offsetMs });
  }
  return turns;
}

/** The colour of each speaker, 0 to 3, by first appearance. The user always has the first. */
export function speakerColours(lines: readonly DialogLine[]): Map<string, number> {
  const speakers = new Set([USER_SPEAKER, ...lines.map(({ speaker }) => speaker).filter(Boolean)]);
  return new Map([...speakers].map((speaker, place) => [speaker, place % 4]));
}
