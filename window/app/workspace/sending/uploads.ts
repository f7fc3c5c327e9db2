import { Store } from "#window/lib";
import { saveToMemory } from "#window/records";
import { addFiles } from "./chat-actions.ts";
import { createSession } from "./create-session.ts";
import { currentPlace } from "./place.ts";

/** Takes files in without leaving the stage: their card goes into a chat that is not opened. */
export function uploadQuietly(files: File[]): void {
  void saveToMemory(files, { ...currentPlace(), createSession });
}

export const isPreparingFirstMemory = new Store(false);

/** Takes in the files of the guide: without a chat, and also when they must wait for a model. */
export async function uploadFirstMemory(files: File[]): Promise<void> {
  isPreparingFirstMemory.set(true);
  const isKept = await saveToMemory(files, {
    engine: null,
    sessionId: null,
    createSession: async () => null,
    onModelMissing: null,
  });
  isPreparingFirstMemory.set(false);
  if (!isKept) addFiles(files); // A pasted text exists nowhere else.
}
