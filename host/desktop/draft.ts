import { closeSync, constants, ftruncateSync, openSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readTextIfPresent, removeSyncWhenFree } from "#disk";

/** Unlike "w" it doesn't empty the file first: a kill before the new text is there would lose the old one too. */
const OVERWRITE = constants.O_WRONLY | constants.O_CREAT;

const fileOf = (userData: string) => join(userData, "draft.txt");

/** What the user had written and not sent when the program ended. */
export const readDraft = (userData: string): string => readTextIfPresent(fileOf(userData)) ?? "";

/**
 * Nothing stays of a message that was sent or emptied. It is written in place, without waiting for the
 * disk: this happens at every key, and a kill must not leave half of a replacement behind.
 */
export function keepDraft(userData: string, text: string): void {
  if (!text) {
    removeSyncWhenFree(fileOf(userData));
    return;
  }
  const file = openSync(fileOf(userData), OVERWRITE, 0o600);
  try {
    writeFileSync(file, text);
    ftruncateSync(file, Buffer.byteLength(text));
  } finally {
    closeSync(file);
  }
}
