import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Keeps the whole of outputs that were cut for the model, so that it can read on. */
export class SpillStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  /** Returns the path of the new file. */
  save(sessionId: string, callId: string, text: string): string {
    const folder = join(this.#root, segment(sessionId));
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, `${segment(callId)}-${randomBytes(4).toString("hex")}.txt`);
    writeFileSync(path, text, { flag: "wx", mode: 0o600 });
    return path;
  }
}

/** An id as a name in a path. "." and ".." would lead out of the folder. */
function segment(id: string): string {
  const name = id.replace(/[^\w.-]+/g, "_").slice(0, 80);
  return /^\.*$/.test(name) ? "x" : name;
}
