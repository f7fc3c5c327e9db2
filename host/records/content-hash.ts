import { createHash } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import { sliceText } from "#text";

const PORTION = 1_000_000;

/**
 * The digest by which the same text is recognised. A long text is hashed in pieces, so that the
 * event loop stays free.
 */
export async function contentHashOf(text: string): Promise<string> {
  const hash = createHash("sha1");
  for (let at = 0; at < text.length;) {
    if (at > 0) await setImmediate();
    const portion = sliceText(text, at, at + PORTION);
    hash.update(portion);
    at += portion.length;
  }
  return hash.digest("hex");
}

/** The same at once, for the processes in which files are read. */
export const digestOf = (text: string): string => createHash("sha1").update(text).digest("hex");
