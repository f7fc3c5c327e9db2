import type { Attachment, UnsavedAttachment } from "#harness";
import type { OutputFile } from "#window/chats";
import {
  attachmentAsFile,
  lanes,
  queryClient,
  queryKeys,
  Store,
  workspaceFileAsFile,
} from "#window/lib";
import { commitFiles, saveToMemory, tray, type SaveOptions } from "#window/records";
import { toastError } from "#window/ui";
import { go } from "../address.ts";
import { sourceKind } from "../page-state.ts";
import { createSession } from "./create-session.ts";
import { currentPlace } from "./place.ts";

/** Takes files in without leaving the stage: their card goes into a chat that is not opened. */
export const uploadQuietly = (files: File[]): Promise<boolean> =>
  saveToMemory(files, { ...currentPlace(), createSession });

/** The files of the first run are on their way into the library. */
export const isPreparingFirstMemory = new Store(false);

/** Takes the files of the first run in, also without a model. What is not taken waits in the tray: a pasted text exists nowhere else. */
export async function uploadFirstMemory(files: readonly File[], hasModel: boolean): Promise<void> {
  isPreparingFirstMemory.set(true);
  const outcome = await commitFiles(files, null, hasModel).catch(toastError);
  isPreparingFirstMemory.set(false);
  if (outcome?.jobId) return;
  tray.add(files);
  tray.setMode("memory");
}

/** The browser has six connections to the server, and the chat's stream needs one. */
const inTurn = lanes(2);

const refreshUnsaved = () =>
  queryClient.invalidateQueries({ queryKey: queryKeys.unsavedAttachments() });

/** The card goes into the chat that the files came from, whichever is open when the upload ends. */
function saveFromChat(
  sessionId: string | null,
  fetchers: (() => Promise<File>)[],
  origins: Pick<SaveOptions, "attachmentIds" | "outputPaths" | "chatIds">,
) {
  const options = { ...currentPlace(), ...origins, sessionId, saving: true };
  return Promise.all(fetchers.map(inTurn))
    .then((files) => saveToMemory(files, options), toastError)
    .finally(refreshUnsaved);
}

export const saveAttachment = (sessionId: string, attachment: Attachment) =>
  saveFromChat(sessionId, [() => attachmentAsFile(sessionId, attachment)], {
    attachmentIds: [attachment.id],
  });

export const saveOutputs = (sessionId: string, outputs: readonly OutputFile[]) =>
  saveFromChat(
    sessionId,
    outputs.map(
      ({ path, name }) =>
        () =>
          workspaceFileAsFile(sessionId, path, name),
    ),
    { outputPaths: outputs.map(({ path }) => path) },
  );

/** Saves files that were sent in any chats: one upload, and a card in each of those chats. */
export async function submitRaw(files: readonly UnsavedAttachment[]): Promise<void> {
  const isSaved = await saveFromChat(
    null,
    files.map(
      ({ sessionId, attachment }) =>
        () =>
          attachmentAsFile(sessionId, attachment),
    ),
    {
      attachmentIds: files.map(({ attachment }) => attachment.id),
      chatIds: files.map(({ sessionId }) => sessionId),
    },
  );
  if (!isSaved) return;
  sourceKind.set("all");
  go.setSide("record");
}
