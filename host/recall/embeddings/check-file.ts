import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import type { ModelFile } from "./model.ts";

/** Whether the file at this path is the model's, byte for byte. One that can't be read is not. */
export async function isWhole(path: string, file: ModelFile): Promise<boolean> {
  try {
    await using handle = await open(path);
    const { size } = await handle.stat();
    if (size !== file.size) return false;
    const hash = createHash(file.digestOf === "content" ? "sha256" : "sha1");
    if (file.digestOf === "git blob") hash.update(`blob ${size}\0`);
    // One buffer for all reads: a stream would leave one behind for each.
    const buffer = new Uint8Array(2 ** 20);
    for (let read; (read = await handle.read(buffer)).bytesRead > 0;) {
      hash.update(buffer.subarray(0, read.bytesRead));
    }
    return hash.digest("hex") === file.digest;
  } catch {
    return false;
  }
}
