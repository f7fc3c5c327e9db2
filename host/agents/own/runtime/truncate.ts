/** The most that a model gets of one result; the bytes are those of UTF-8. */
export const MAX_OUTPUT_BYTES = 65_536;
export const MAX_OUTPUT_LINES = 2000;

interface Truncation {
  text: string;
  truncated: boolean;
  totalLines: number;
  totalBytes: number;
  keptLines: number;
  /** Whether the text ends (or, with its end kept, begins) within a line. */
  cutsLine: boolean;
}

/**
 * As many whole lines from one end of a text as the limits allow. Of a line that is longer than
 * them by itself, and so could never be shown whole, the part that still fits.
 */
export function truncateText(text: string, keep: "head" | "tail"): Truncation {
  const lines = text.split("\n");
  const total = { totalLines: lines.length, totalBytes: Buffer.byteLength(text) };
  if (total.totalBytes <= MAX_OUTPUT_BYTES && lines.length <= MAX_OUTPUT_LINES) {
    return { text, truncated: false, ...total, keptLines: lines.length, cutsLine: false };
  }
  const kept: string[] = [];
  let room = MAX_OUTPUT_BYTES;
  let cutsLine = false;
  for (let index = 0; index < lines.length && kept.length < MAX_OUTPUT_LINES; index++) {
    const line = (keep === "head" ? lines[index] : lines.at(-1 - index))!;
    const size = Buffer.byteLength(line);
    if (size > room) {
      cutsLine = size > MAX_OUTPUT_BYTES && room > 0;
      if (cutsLine) kept.push(cutLine(line, room, keep));
      break;
    }
    kept.push(line);
    room -= size + 1;
  }
  if (keep === "tail") kept.reverse();
  return { text: kept.join("\n"), truncated: true, ...total, keptLines: kept.length, cutsLine };
}

/** One end of a line, of at most so many bytes and without half a character. */
function cutLine(line: string, most: number, keep: "head" | "tail"): string {
  const bytes = Buffer.from(line);
  const isInsideCharacter = (at: number) => (bytes[at]! & 0xc0) === 0x80;
  let at = keep === "head" ? most : bytes.length - most;
  while (isInsideCharacter(at)) at += keep === "head" ? -1 : 1;
  return (keep === "head" ? bytes.subarray(0, at) : bytes.subarray(at)).toString();
}
