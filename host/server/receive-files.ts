import { randomUUID } from "node:crypto";
import { createWriteStream, rmSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { Busboy, type BusboyHeaders } from "@fastify/busboy";
import { config } from "#configuration";
import { mkdirPrivate } from "#disk";

export interface ReceivedFiles {
  /** In the form's order. */
  files: { name: string; mime: string; path: string }[];
  /** Deletes what the receiver has left of them. */
  remove: () => Promise<void>;
}

/** Large pieces halve the time that a long recording takes. */
const BUFFER = 1 << 20;

/** Beside the originals, so that a large file is moved to them and not copied. */
const arrivals = () => join(config.DATA_DIR, "arrivals");

/** Deletes what an exit has left of uploads. */
export function removeArrivals(): void {
  rmSync(arrivals(), { recursive: true, force: true });
}

/**
 * Writes every file of a multipart form to the disk as it arrives; none is ever whole in memory.
 * Fails when the form breaks off.
 */
export async function receiveFiles(request: Request): Promise<ReceivedFiles> {
  mkdirPrivate(arrivals());
  const folder = await mkdtemp(join(arrivals(), "upload-"));
  const remove = () => rm(folder, { recursive: true, force: true });
  try {
    return { files: await writeFiles(request, folder), remove };
  } catch (error) {
    await remove();
    throw error;
  }
}

async function writeFiles(request: Request, folder: string): Promise<ReceivedFiles["files"]> {
  const files: ReceivedFiles["files"] = [];
  const writing: Promise<void>[] = [];
  const stop = new AbortController();
  const headers = Object.fromEntries(request.headers) as BusboyHeaders;
  const form = new Busboy({ headers, highWaterMark: BUFFER, fileHwm: BUFFER });
  form.on("file", (_field, content, name, _encoding, mime) => {
    const path = join(folder, randomUUID());
    files.push({ name: name ?? "", mime, path });
    const file = createWriteStream(path, { mode: 0o600, highWaterMark: BUFFER });
    const written = pipeline(content, file, { signal: stop.signal });
    // A full disk ends the whole upload; without a reader the form would stand still.
    written.catch((error: Error) => form.destroy(error));
    writing.push(written);
  });
  try {
    await pipeline(Readable.fromWeb(request.body as ReadableStream), form);
    await Promise.all(writing);
    return files;
  } catch (error) {
    stop.abort();
    await Promise.allSettled(writing);
    throw error;
  }
}
