import { open } from "node:fs/promises";
import { parseObject } from "#text";

export type JsonLine = { lineNo: number; value: Record<string, unknown> };

/** Bytes read at a time; the buffer grows for a line that is longer. */
const READ_BYTES = 256 * 1024;
const LINE_FEED = 0x0a;

/** A file's lines as bytes, each valid until the next is asked for. Only a line feed ends a line. */
async function* linesOf(path: string, signal?: AbortSignal): AsyncGenerator<Buffer> {
  await using file = await open(path);
  let buffer = Buffer.allocUnsafe(READ_BYTES);
  let kept = 0; // The beginning of a line whose end has not been read yet.
  for (;;) {
    signal?.throwIfAborted();
    if (kept + READ_BYTES > buffer.length)
      buffer = Buffer.concat([buffer.subarray(0, kept)], buffer.length * 2);
    const { bytesRead } = await file.read(buffer, kept, READ_BYTES);
    const read = buffer.subarray(0, kept + bytesRead);
    if (bytesRead === 0) return yield read;
    let start = 0;
    for (let end = read.indexOf(LINE_FEED, kept); end >= 0; end = read.indexOf(LINE_FEED, start)) {
      yield read.subarray(start, end);
      start = end + 1;
    }
    kept = start > 0 ? read.copy(buffer, 0, start) : read.length;
  }
}

/**
 * The objects of a JSON Lines file of any size. Most of a session file is tool output: `quick` turns such
 * lines away before they are decoded.
 */
export async function* readJsonl(
  path: string,
  quick: (line: Buffer) => boolean = () => true,
  signal?: AbortSignal,
): AsyncGenerator<JsonLine> {
  let lineNo = 0;
  for await (const line of linesOf(path, signal)) {
    lineNo++;
    const value = quick(line) && parseObject(line.toString().trim());
    if (value) yield { lineNo, value };
  }
}
