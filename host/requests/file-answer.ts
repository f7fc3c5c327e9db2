import { createReadStream } from "node:fs";
import { Readable } from "node:stream";

type FileOptions = {
  name: string;
  type: string;
  size: number;
  cacheControl: string;
  disposition?: "inline" | "attachment";
};

/** Streams a file whose address holds the launch token: no page in it may run scripts or tell where it came from. */
export function fileAnswer(
  path: string,
  { name, type, size, cacheControl, disposition = "inline" }: FileOptions,
): Response {
  const headers = new Headers({
    "content-type": type || "application/octet-stream",
    "content-length": String(size),
    "content-disposition": `${disposition}; filename*=UTF-8''${encodeURIComponent(name.toWellFormed())}`,
    "cache-control": cacheControl,
    "x-content-type-options": "nosniff",
    "referrer-policy": "no-referrer",
  });
  // The browser's own viewer for this type doesn't start in a sandbox.
  if (type !== "application/pdf") headers.set("content-security-policy", "sandbox");
  // No byte more than announced, should the file grow meanwhile.
  const bytes = size > 0 ? createReadStream(path, { end: size - 1 }) : Readable.from([]);
  return new Response(Readable.toWeb(bytes) as ReadableStream, { headers });
}
