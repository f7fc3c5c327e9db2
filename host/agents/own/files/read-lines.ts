import { createReadStream } from "node:fs";

const LONG_LINE_MARK = "……[这一行太长,后面的部分省略;要看就用 bash 按字节分段读]";

interface Wanted {
  /** The first line, counted from 1. */
  first: number;
  most: number;
  maxBytes: number;
  signal: AbortSignal;
}

/** Some lines of a text file of any size, and how many it has; null when the file holds no text. */
export async function readLines(
  path: string,
  { first, most, maxBytes, signal }: Wanted,
): Promise<{ lines: string[]; total: number } | null> {
  const lines: string[] = [];
  let room = maxBytes;
  let number = 1;
  let pieces: Buffer[] = [];
  let length = 0;
  const isWanted = () => number >= first && lines.length < most && room > 0;

  const take = (piece: Buffer) => {
    if (!isWanted() || length > maxBytes) return;
    pieces.push(piece);
    length += piece.length;
  };
  const endLine = () => {
    if (isWanted()) {
      const line = lineOf(pieces, maxBytes);
      const size = Buffer.byteLength(line) + (lines.length > 0 ? 1 : 0);
      if (size <= room) lines.push(line);
      // A line that doesn't fit any more begins the next reading.
      room = size < room ? room - size : 0;
    }
    pieces = [];
    length = 0;
    number++;
  };

  let isStart = true;
  for await (const chunk of createReadStream(path, { signal }) as AsyncIterable<Buffer>) {
    if (isStart && chunk.subarray(0, 8192).includes(0)) return null;
    isStart = false;
    let from = 0;
    for (let end = chunk.indexOf(10); end >= 0; end = chunk.indexOf(10, from)) {
      take(chunk.subarray(from, end));
      endLine();
      from = end + 1;
    }
    take(chunk.subarray(from));
  }
  endLine();
  return { lines, total: number - 1 };
}

/** A line of at most `maxBytes`, the mark of a longer one included. */
function lineOf(pieces: Buffer[], maxBytes: number): string {
  const bytes = Buffer.concat(pieces);
  if (bytes.length <= maxBytes) return bytes.toString();
  const most = maxBytes - Buffer.byteLength(LONG_LINE_MARK);
  // With `stream`, the decoder leaves out a character that was cut in two.
  return new TextDecoder().decode(bytes.subarray(0, most), { stream: true }) + LONG_LINE_MARK;
}
