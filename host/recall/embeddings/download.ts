import { open } from "node:fs/promises";
import type { ModelFile } from "./model.ts";

/** So long may a download stand still. How long it takes in all depends on the user's line. */
export const SILENCE_MS = 300_000;

/** Writes what lies at an address to a new path, at most as much as the model's file has. */
export async function download(
  url: string,
  file: ModelFile,
  path: string,
  signal: AbortSignal,
): Promise<void> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error("embedding_asset_timeout")), SILENCE_MS);
  try {
    const response = await fetch(url, { signal: AbortSignal.any([signal, silence.signal]) });
    if (!response.ok || !response.body) {
      throw new Error(`embedding_asset_download:${response.status}`);
    }
    await using target = await open(path, "wx", 0o600);
    let size = 0;
    for await (const bytes of response.body) {
      timer.refresh();
      size += bytes.length;
      if (size > file.size) throw new Error("embedding_asset_size");
      await target.writeFile(bytes);
    }
  } finally {
    clearTimeout(timer);
  }
}
