import type { Attachment } from "#harness";
import type { OutputFile } from "#window/chats";
import { attachmentAsFile, workspaceFileAsFile } from "#window/lib";
import { saveToMemory, type SaveOptions } from "#window/records";
import { toastError } from "#window/ui";
import { createSession } from "./create-session.ts";
import { currentPlace } from "./place.ts";

/** Takes files in without leaving the stage: their card goes into a chat that is not opened. */
export function uploadQuietly(files: File[]): void {
  void saveToMemory(files, { ...currentPlace(), createSession });
}

/** The card goes into the chat that the files came from, whichever is open when the upload ends. */
function saveFromChat(
  sessionId: string,
  fetched: Promise<File>[],
  origins: Pick<SaveOptions, "attachmentIds" | "outputPaths">,
) {
  const options = { ...currentPlace(), ...origins, sessionId, saving: true };
  return Promise.all(fetched).then((files) => saveToMemory(files, options), toastError);
}

export const saveAttachment = (sessionId: string, attachment: Attachment) =>
  saveFromChat(sessionId, [attachmentAsFile(sessionId, attachment)], {
    attachmentIds: [attachment.id],
  });

export const saveOutputs = (sessionId: string, outputs: readonly OutputFile[]) =>
  saveFromChat(
    sessionId,
    outputs.map(({ path, name }) => workspaceFileAsFile(sessionId, path, name)),
    { outputPaths: outputs.map(({ path }) => path) },
  );
