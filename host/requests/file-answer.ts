import { createReadStream } from "node:fs";
import { Readable } from "node:stream";

type FileOptions = {
  name: string;
  type: string;
  size: number;
  cacheControl: string;
  disposition?: "inline" | "attachment";
  /** The request's Range header; a player needs ranges to jump within a recording. */
  range: string | null | undefined;
};

/** Streams a file whose address holds the launch token: no page in it may run scripts or tell where it came from. */
export function fileAnswer(
  path: string,
  { name, type, size, cacheControl, disposition = "inline", range }: FileOptions,
): Response {
  const headers = new Headers({
    "content-type": type || "application/octet-stream",
    "accept-ranges": "bytes",
    "content-disposition": `${disposition}; filename*=UTF-8''${encodeURIComponent(name.toWellFormed())}`,
    "cache-control": cacheControl,
    "x-content-type-options": "nosniff",
    "referrer-policy": "no-referrer",
    "content-security-policy": "sandbox",
  });
  const asked = byteRange(range ?? "", size);
  if (asked && asked.start >= size) {
    headers.set("content-range", `bytes */${size}`);
    return new Response(null, { status: 416, headers });
  }
  // No byte more than announced, should the file grow meanwhile.
  const { start, end } = asked ?? { start: 0, end: size - 1 };
  headers.set("content-length", String(end - start + 1));
  if (asked) headers.set("content-range", `bytes ${start}-${end}/${size}`);
  const bytes = size > 0 ? createReadStream(path, { start, end }) : Readable.from([]);
  return new Response(Readable.toWeb(bytes) as ReadableStream, {
    status: asked ? 206 : 200,
    headers,
  });
}

/** The first and the last byte of a single range. Null for any other header, which gets the whole file. */
function byteRange(header: string, size: number): { start: number; end: number } | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!first) return last ? { start: Math.max(0, size - Number(last)), end: size - 1 } : null;
  const [start, end] = [Number(first), last ? Number(last) : Infinity];
  return start <= end ? { start, end: Math.min(end, size - 1) } : null;
}
