// A backup is written beside its destination under another name. Its stage notes that name, so that the
// half of a backup doesn't stay among the user's files when the program ends meanwhile.
import { randomBytes } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent, writeFilePrivate } from "#disk";

const noteOf = (stage: string) => join(stage, ".partial-path");

/** A new path at which the stage's backup may be written before it takes the destination's name. */
export function newPartialPath(stage: string, destination: string): string {
  const path = `${destination}.${randomBytes(12).toString("hex")}.partial`;
  writeFilePrivate(noteOf(stage), path);
  return path;
}

/** Removes what the last saving of a stage has left, unless its disk is out of reach by now. */
export async function removePartialFile(stage: string): Promise<void> {
  const path = readTextIfPresent(noteOf(stage)) ?? "";
  if (/\.[0-9a-f]{24}\.partial$/.test(path)) await rm(path).catch(() => {});
}
