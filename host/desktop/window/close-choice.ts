import type { CloseAction } from "#api";
import { askQuestion } from "#platform";
import { readDesktopState, setCloseAction } from "../desktop-state.ts";
import { t } from "../translation.ts";

const CLOSE_BUTTONS = ["tray", "quit", "cancel"] as const;

/** What closing the window means on Windows: the remembered choice, else the user's answer. */
export async function decideClose(
  userData: string,
  runningCount: () => Promise<number>,
): Promise<CloseAction | "cancel"> {
  const remembered = readDesktopState(userData).closeAction;
  if (remembered) return remembered;
  const count = await runningCount();
  const detail = count > 0 ? `\n\n${t("closeWindow.running", { count })}` : "";
  const { button, checked } = await askQuestion({
    title: t("closeWindow.title"),
    text: t("closeWindow.message") + detail,
    buttons: CLOSE_BUTTONS.map((name) => t(`closeWindow.${name}`)),
    checkbox: t("closeWindow.remember"),
  }).catch(() => ({ button: CLOSE_BUTTONS.indexOf("quit"), checked: false })); // Else it could never close.
  const action = CLOSE_BUTTONS[button] ?? "cancel";
  if (checked && action !== "cancel") setCloseAction(userData, action);
  return action;
}
