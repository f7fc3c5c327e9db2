import { appendToDraft, fieldWanted } from "#window/features/composer";
import { i18n } from "#window/lib";
import { isKeyboardInUse } from "#window/ui";
import { currentAddress, go } from "./address.ts";
import { leaveSettings } from "./page-state.ts";

/** A click on a chat moves the focus to the composer. The keyboard's focus stays, to go on through the list. */
export const openChat = leaveSettings((sessionId: string) => {
  go.openAgent(sessionId);
  if (!isKeyboardInUse()) fieldWanted.set(true);
});

export const newSession = leaveSettings(() => {
  go.openAgent("new");
  fieldWanted.set(true);
});

/** Opens a new chat with a text to send; the user sends it. */
export function manageMemory(text: string): void {
  newSession();
  appendToDraft(text);
}

export const askAboutNode = ({ name, nodeId }: { name: string; nodeId: string }) =>
  manageMemory(i18n.t("graph:graph.growth.askPrompt", { name, nodeId }));

/** Deleting takes time, and the user may have opened something else meanwhile. */
export function closeDeletedChat(sessionId: string): void {
  if (currentAddress().agent === sessionId) go.closeStage();
}
