import { saveToMemory } from "#window/records";
import { createSession } from "./create-session.ts";
import { currentPlace } from "./place.ts";

/** Takes files in without leaving the stage: their card goes into a chat that is not opened. */
export function uploadQuietly(files: File[]): void {
  void saveToMemory(files, { ...currentPlace(), createSession });
}
