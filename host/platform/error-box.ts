import { appleScript, IN_FRONT, powerShell, runFirst, type Command } from "./system-command.ts";

/** The ways to show a message, the best first. */
function boxes(title: string, text: string): Command[] {
  if (process.platform === "darwin") {
    const alert = "display alert theTitle message theText as critical";
    return [appleScript(alert, { theTitle: title, theText: text })];
  }
  if (process.platform === "win32") {
    const script = `[void][Windows.Forms.MessageBox]::Show(${IN_FRONT}, $env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OK', 'Error')`;
    return [powerShell(script, { DIALOG_TITLE: title, DIALOG_TEXT: text })];
  }
  return [
    ["zenity", ["--error", "--no-markup", "--width=480", `--title=${title}`, `--text=${text}`]],
    ["kdialog", ["--title", title, "--error", asHtml(text)]],
  ];
}

/** kdialog takes a text with anything like a tag in it for HTML, such as the "<anonymous>" of a stack. */
function asHtml(text: string): string {
  const escaped = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<p>${escaped.replaceAll("\n", "<br>")}</p>`;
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
