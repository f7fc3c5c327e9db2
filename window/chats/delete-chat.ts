import type { SessionHeader } from "#harness";
import { harness, HarnessRpcError, i18n, refreshSessionLists } from "#window/lib";
import { confirm, toast, toastError } from "#window/ui";

export const chatTitle = (title: string | null | undefined): string =>
  title?.trim() || i18n.t("agent:session.untitled");

/** Asks, then deletes a chat; false when the user thought better of it. */
export async function askDeleteSession(
  chat: Pick<SessionHeader, "sessionId" | "title" | "cwdManaged">,
): Promise<boolean> {
  // The folder that the program made for a chat goes with it.
  const lost = chat.cwdManaged ? "deleteFilesDesc" : "deleteDesc";
  const isSure = await confirm({
    title: i18n.t("agent:sessionList.deleteTitle", { name: chatTitle(chat.title) }),
    description: i18n.t(`agent:sessionList.${lost}`),
  });
  if (!isSure) return false;
  try {
    await harness.rpc("session/delete", { sessionId: chat.sessionId });
    toast(i18n.t("agent:sessionList.deleted"), "success");
  } catch (error) {
    // The chat is gone all the same.
    if (!(error instanceof HarnessRpcError && error.reason === "files_left")) throw error;
    toastError(error);
  }
  void refreshSessionLists();
  return true;
}
