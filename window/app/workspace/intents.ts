import { appendToDraft } from "#window/features/composer";
import { i18n } from "#window/lib";
import { currentAddress, go } from "./address.ts";
import { leaveSettings } from "./page-state.ts";

export const newSession = leaveSettings(() => go.openAgent("new"));

/** Opens a new chat with a text to send; the user sends it. */
export function manageMemory(text: string): void {
  go.openAgent("new");
  appendToDraft(text);
}

export const askAboutNode = ({ name, nodeId }: { name: string; nodeId: string }) =>
  manageMemory(i18n.t("graph:graph.growth.askPrompt", { name, nodeId }));

/** Deleting takes time, and the user may have opened something else meanwhile. */
export function closeDeletedChat(sessionId: string): void {
  if (currentAddress().agent === sessionId) go.closeStage();
}
