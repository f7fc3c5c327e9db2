import { powerShell, runFirst, type Command } from "./system-command.ts";

/** The ways to show a message, the best first. */
function boxes(title: string, text: string): Command[] {
  if (process.platform === "darwin") {
    const script =
      "on run {heading, body}\ndisplay alert heading message body as critical\nend run";
    return [["osascript", ["-e", script, title, text]]];
  }
  if (process.platform === "win32") {
    const script =
      "[void][Windows.Forms.MessageBox]::Show($env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OK', 'Error')";
    return [powerShell(script, { DIALOG_TITLE: title, DIALOG_TEXT: text })];
  }
  return [
    ["zenity", ["--error", "--no-markup", "--width=480", `--title=${title}`, `--text=${text}`]],
    ["kdialog", ["--title", title, "--error", text]],
  ];
}

/** Shows a message and waits until the user has closed it; it stands on the console as well. */
export async function showErrorBox(title: string, text: string): Promise<void> {
  console.error(`${title}\n${text}`);
  if (hasDisplay()) await runFirst(boxes(title, text));
}

/** Whether the user sees windows of this process. */
export function hasDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  return process.platform !== "linux" || Boolean(DISPLAY || WAYLAND_DISPLAY);
}
