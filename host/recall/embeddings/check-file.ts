import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { ModelFile } from "./model.ts";

/** Whether the file at this path is the model's, byte for byte. One that can't be read is not. */
export async function isWhole(path: string, file: ModelFile): Promise<boolean> {
  try {
    const { size } = await stat(path);
    if (size !== file.size) return false;
    const hash = createHash(file.digestOf === "content" ? "sha256" : "sha1");
    if (file.digestOf === "git blob") hash.update(`blob ${size}\0`);
    for await (const bytes of createReadStream(path, { highWaterMark: 2 ** 20 })) {
      hash.update(bytes as Uint8Array);
    }
    return hash.digest("hex") === file.digest;
  } catch {
    return false;
  }
}
