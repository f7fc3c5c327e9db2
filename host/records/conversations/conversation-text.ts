import { oneLine } from "#text";
import { sanitizeForJson } from "../chunks/sanitize.ts";
import { lineEnd, skipSpace } from "../chunks/lines.ts";
import { speakerPrefix } from "./speakers.ts";

/** The first line of a stored conversation. Its words belong to the stored format, not to the interface. */
export function conversationHeader(title: string, startedAt?: Date | null): string {
  const head = `会话「${oneLine(title) || "未命名对话"}」`;
  const isKnown = startedAt && !Number.isNaN(startedAt.getTime());
  return isKnown ? `${head}开始于 ${formatLocal(startedAt)}` : head;
}

/** The turns as a stored conversation holds them; chunking finds exactly these turns again. */
export function conversationBody(turns: { speaker: string; text: string }[]): string {
  return turns.map(turnText).join("\n\n");
}

/**
 * One turn as written. A later paragraph that would read as a speaker's label gets a blank in
 * front: "我: …" quoted in an answer must not be stored as the user's own words.
 */
export function turnText(turn: { speaker: string; text: string }): string {
  const { speaker } = turn;
  // Cleaned first: a character that goes later could hide a label.
  const text = sanitizeForJson(turn.text);
  let written = `${speaker}: `;
  let afterBlank = false;
  // Behind the last line stands the next turn: "Done:" alone reads as a label, too.
  const lines = `${text}\n`;
  for (let start = 0; start < text.length;) {
    const end = lineEnd(text, start);
    const isBlank = skipSpace(text, start, end) === end;
    if (afterBlank && speakerPrefix(lines, start) !== null) written += " ";
    written += text.slice(start, end + 1);
    afterBlank = isBlank;
    start = end + 1;
  }
  return written;
}

/** YYYY-MM-DD HH:mm on the computer's own clock. */
export function formatLocal(time: Date): string {
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join("-");
  return `${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}

const two = (n: number) => String(n).padStart(2, "0");

export function localDate(time: Date): string {
  return formatLocal(time).slice(0, 10);
}
